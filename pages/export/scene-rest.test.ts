/*
 * Feeds `SceneRest` made-up frames, ten a second, and checks at which seconds it asks for a key
 * frame.
 */
import { expect, test } from 'vitest'
import type { SceneFrame } from '../render/scene/scene'
import { SceneRest } from './scene-rest'

/** When key frames are due, of ten frames a second. */
function dueIn(seconds: number, at: (sec: number) => { cameraX?: number; pointerX?: number }): number[] {
  const rest = new SceneRest()
  return Array.from({ length: seconds * 10 }, (_, index) => index / 10).filter((sec) => {
    const { cameraX = 0, pointerX = 0 } = at(sec)
    const frame = { camera: { scale: 1, x: cameraX, y: 0 }, canvas: { width: 1920, height: 1080 }, layers: [{ kind: 'cursor', x: pointerX, y: 0 }] }
    return rest.begins(frame as unknown as SceneFrame, sec)
  })
}
/**
 * Moves 50 pixels a second, so 5 a frame: 5 / 1920 is about 0.0026, above `HARDLY`. The frame at
 * 2.0 still moves, so rest begins at 2.1.
 */
const between = (from: number, to: number, sec: number) => Math.min(Math.max(sec, from), to) * 50

// After the short move the camera rests at 2.7, just 0.6 s after 2.1, so the key frame waits until
// 3.1. The zoom's tail moves 0.1 pixels a frame, about 0.00005 widths: hardly, then still at 4.1.
test.each([
  ['the camera comes to rest', (sec: number) => ({ cameraX: between(1, 2, sec) }), [2.1]],
  ['the pointer does', (sec: number) => ({ pointerX: between(1, 2, sec) }), [2.1]],
  ['a short move that follows at once is over for a second', (sec: number) => ({ cameraX: between(1, 2, sec) + between(2.5, 2.6, sec) }), [2.1, 3.1]],
  ['the camera does, and not the pointer before it', (sec: number) => ({ cameraX: between(1, 3, sec), pointerX: between(1, 2, sec) }), [3.1]],
  ['a zoom has ended to the eye, and again when its last pixels are there', (sec: number) => ({ cameraX: between(1, 2, sec) + Math.min(Math.max(0, sec - 2), 2) }), [2.1, 4.1]],
  ['nothing moves: never', () => ({}), []],
])('a key frame is due when %s', (_when, at, due) => {
  expect(dueIn(6, at)).toEqual(due)
})
