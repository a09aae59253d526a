/*
 * Joins two `Line` ends by plain arrays and callbacks instead of a real socket, so that the test
 * itself decides what is delivered, delayed or lost. One test runs random plans and compares what
 * each end heard with what the other sent; the other measures how much travels.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { Line } from './line'

test('packets arrive once and in order, whatever breaks in between', () => {
  // Each step sends from one end, delivers what is under way in one direction, or breaks the socket.
  const steps = fc.array(fc.constantFrom('a sends', 'b sends', 'a hears', 'b hears', 'breaks'), { maxLength: 60 })
  fc.assert(fc.property(steps, (plan) => {
    const heard: { a: unknown[]; b: unknown[] } = { a: [], b: [] }
    const a = new Line((packet) => heard.a.push(packet))
    const b = new Line((packet) => heard.b.push(packet))
    let toA: (string | Uint8Array)[] = []
    let toB: (string | Uint8Array)[] = []
    const connect = () => {
      // Fresh arrays stand for a new socket: what was still waiting in the old ones is lost.
      const [nowToA, nowToB]: (string | Uint8Array)[][] = [[], []]
      toA = nowToA
      toB = nowToB
      // Each end learns the other's count and sends only the rest again. If a sent three packets
      // and b heard two before the break, only the third goes out anew.
      a.connect({ send: (data) => nowToB.push(data) }, b.count)
      b.connect({ send: (data) => nowToA.push(data) }, a.count)
    }
    const deliver = (line: Line, waiting: (string | Uint8Array)[], count: number) => {
      for (const data of waiting.splice(0, count)) line.take(data)
    }
    const sent: { a: number[]; b: number[] } = { a: [], b: [] }
    // Both ends draw from one counter, so a repeated or misdirected packet cannot pass for
    // another.
    let next = 0
    connect()
    for (const step of plan) {
      if (step === 'a sends') a.send(sent.a[sent.a.push(next++) - 1])
      if (step === 'b sends') b.send(sent.b[sent.b.push(next++) - 1])
      if (step === 'a hears') deliver(a, toA, 2)
      if (step === 'b hears') deliver(b, toB, 2)
      if (step === 'breaks') {
        a.disconnect()
        b.disconnect()
        connect()
      }
    }
    deliver(a, toA, Infinity)
    deliver(b, toB, Infinity)
    expect(heard).toEqual({ a: sent.b, b: sent.a })
    a.disconnect()
    b.disconnect()
  }))
})

test('a long text travels once, whatever comes between, and arrives each time', () => {
  const heard: unknown[] = []
  const [from, to] = [new Line(() => {}), new Line((packet) => heard.push(packet))]
  const sizes: number[] = []
  from.connect({
    send(data) {
      sizes.push(data.length)
      to.take(data)
    },
  }, 0)
  const pictures = Array.from({ length: 6 }, (_, index) => String(index).repeat(200_000))
  // A function cannot be packed. The failed send must not leave picture 5 noted as sent, or its
  // first real packet would carry a number that the other end cannot resolve.
  expect(() => from.send([pictures[5], () => {}])).toThrow()
  const packets = [0, 0, 1, 0, 2, 3, 4, 5, 0, 5].map((index, padding) => ({ padding, wallpaper: pictures[index], list: [pictures[index]] }))
  for (const packet of packets) from.send(packet)
  expect(heard).toEqual(packets)
  // Picture 0 is small on its second and fourth packet, but after four other pictures it is
  // expected in full again.
  expect(sizes.map((size) => size > 200_000)).toEqual([true, false, true, false, true, true, true, true, true, false])
  // Clears the timer that `take` has set for the confirmation.
  to.disconnect()
})
