/*
 * Sends values through both forms of the wire, binary and text, and checks what comes out, or
 * which error stops them. Calls share no remembered long texts, so each round trip stands alone.
 * Equality is `toEqual`, for which an absent key and one holding undefined are the same.
 */
import fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { pack, packText, unpack, unpackText } from './wire'

describe('values between page and host', () => {
  test('arrive as they were, whatever their form', () => {
    const values = fc.anything({ withTypedArray: true, withDate: true, withNullPrototype: false })
    fc.assert(fc.property(values, (value) => {
      expect(unpack(pack(value))).toEqual(value)
    }), { examples: [[new Date(NaN)]] })
  })

  test('keep buffers as bytes of their own, at any depth', () => {
    const bytes = Uint8Array.from({ length: 1001 }, (_, index) => index)
    // Seven bytes take eight in the message and 1001 take 1008; unpacking must skip the same
    // padding to find the next buffer.
    const inside = bytes.subarray(3, 10)
    const [text, back] = unpack(pack(['é', { deep: [inside, bytes.buffer, new Float32Array([1.5])] }])) as [string, { deep: [Uint8Array, ArrayBuffer, Float32Array] }]
    expect(text).toBe('é')
    expect(back.deep[0]).toEqual(inside)
    expect(back.deep[0].buffer.byteLength).toBe(7)
    expect(new Uint8Array(back.deep[1])).toEqual(bytes)
    expect(back.deep[2]).toEqual(new Float32Array([1.5]))
  })

  test('keep a key like "__proto__" a plain key', () => {
    // Parsed, since an object literal would set the prototype instead of making a key.
    const value = JSON.parse('{"__proto__": {"a": 1}, "b": 2}')
    value.list = [undefined, 1]
    const back = unpack(pack(value)) as Record<string, unknown>
    expect(Object.keys(back)).toEqual(['__proto__', 'b', 'list'])
    expect(Object.getPrototypeOf(back)).toBe(Object.prototype)
  })

  test('refuse what cannot travel, by its place', () => {
    expect(() => pack({ a: [() => 1] })).toThrow('a.0')
    expect(() => packText(new Uint8Array(1))).toThrow('Buffers')
    // The header fits into 60 bytes, but the buffer would run from 40 to 140.
    expect(() => unpack(pack(new Uint8Array(100)).subarray(0, 60))).toThrow('cut short')
  })

  test('travel as text where nothing else does', () => {
    const value = ['key', { a: undefined, list: [undefined, NaN, -0] }]
    expect(unpackText(packText(value))).toEqual(value)
  })
})
