/*
 * Runs the hook in a real browser and opens the bytes it returns again, so the written file is
 * checked along with the reported counts.
 */
import { ALL_FORMATS, BlobSource, EncodedPacketSink, Input } from 'mediabunny'
import { expect, test } from 'vitest'
import { registerPassthroughTestHook } from './passthrough-test'

const pass = (name: string) =>
  (globalThis as unknown as { __wlPassthroughTest(request: object): Promise<{ ok: boolean; framesEncoded: number; chunkCount: number; bytes: number[]; error: string }> })
    .__wlPassthroughTest({ inputUrl: new URL(name, location.href).href })

test('the first five seconds of a film become a new one; what is none answers with an error', async () => {
  registerPassthroughTestHook()
  const { bytes, ...counts } = await pass('/.cache/media/numbered-6s.mp4')
  // Five seconds at 30 frames a second make 150, though the film is longer.
  expect(counts).toEqual({ ok: true, framesDecoded: 150, framesEncoded: 150, chunkCount: 150 })
  const video = (await new Input({ source: new BlobSource(new Blob([new Uint8Array(bytes)])), formats: ALL_FORMATS }).getPrimaryVideoTrack())!
  const times: number[] = []
  for await (const packet of new EncodedPacketSink(video).packets()) times.push(packet.timestamp)
  // Times in seconds become frame numbers, with rounding to absorb small fractions: 0.0333 gives
  // 1. A gap, a repeat or a swapped packet breaks the match.
  expect(times.map((time) => Math.round(time * 30))).toEqual(times.map((_, index) => index))
  for (const name of ['/.cache/media/not-there.mp4', '/package.json']) expect(await pass(name)).toEqual({ ok: false, error: expect.stringMatching(/./) })
})
