// Somebody to speak: drawn simply, with a mouth that moves.

import { spawn } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** As wide as a phone's picture, and small enough for tests. */
const size = { width: 180, height: 320 }
export const skin = '#E0A078'

export interface Look { id: string; name: string; shirt: string }

interface Box { x: number; y: number; width: number; height: number; color: string; isMouth?: boolean }

/**
 * Positions are pixels of the 180 by 320 picture. Later boxes cover earlier ones, so the face has
 * to come before eyes and mouth.
 */
const bodyOf = (shirt: string): Box[] => [
  { x: 20, y: 190, width: 140, height: 130, color: shirt },
  { x: 50, y: 70, width: 80, height: 120, color: skin },
  { x: 65, y: 110, width: 10, height: 8, color: '#202020' },
  { x: 105, y: 110, width: 10, height: 8, color: '#202020' },
  { x: 75, y: 150, width: 30, height: 12, color: '#802020', isMouth: true },
]

/**
 * `isMouth` is not used here: a portrait shows the mouth all the time.
 */
export const portraitOf = ({ shirt }: Look) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size.width} ${size.height}">
  <rect width="100%" height="100%" fill="#8898A8"/>
  ${bodyOf(shirt).map(({ color, ...box }) => `<rect x="${box.x}" y="${box.y}" width="${box.width}" height="${box.height}" fill="${color}"/>`).join('')}
</svg>`

export interface Speech {
  sound: Buffer
  shirt: string
  /** A colour; null for a clip that can be seen through. */
  background: string | null
}

/** A clip in which the person speaks, as MP4, or as WebM when it can be seen through. */
export async function film({ sound, shirt, background }: Speech): Promise<Buffer> {
  // Each clip gets a folder of its own, so several can be made at once under the same file names.
  const folder = await mkdtemp(join(tmpdir(), 'avatar-service-'))
  const [heard, clip] = ['sound', background ? 'clip.mp4' : 'clip.webm'].map((name) => join(folder, name)) as [string, string]
  // `replace=1` writes the box's own opacity instead of blending, which makes the person solid on
  // a transparent ground. The mouth is drawn in the first half of every 0.4 seconds: at 0.5 s the
  // remainder is 0.1, so it shows; at 0.7 s it is 0.3, so it does not.
  const boxes = bodyOf(shirt).map(({ x, y, width, height, color, isMouth }) =>
    `drawbox=x=${x}:y=${y}:w=${width}:h=${height}:color=${color}:t=fill:replace=1${isMouth ? ":enable='lt(mod(t,0.4),0.2)'" : ''}`)
  const picture = [`color=c=${background ?? 'black@0'}:s=${size.width}x${size.height}:r=25,format=yuva420p`, ...boxes].join(',')
  // VP9 keeps transparency only with an alpha pixel format and without alternate reference frames.
  const codec = background
    ? ['-pix_fmt', 'yuv420p', '-c:v', 'libx264', '-preset', 'veryfast', '-c:a', 'aac']
    : ['-pix_fmt', 'yuva420p', '-c:v', 'libvpx-vp9', '-auto-alt-ref', '0', '-deadline', 'realtime', '-cpu-used', '8', '-c:a', 'libopus']
  try {
    await writeFile(heard, sound)
    // The drawn picture has no end of its own; `-shortest` stops the clip with the sound.
    await run(['-f', 'lavfi', '-i', picture, '-i', heard, '-shortest', ...codec, clip])
    // Without `await` the folder would be removed while the clip is still being read.
    return await readFile(clip)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

const run = (args: string[]) => new Promise<void>((resolve, reject) => {
  const ffmpeg = spawn('ffmpeg', ['-loglevel', 'error', ...args], { stdio: ['ignore', 'inherit', 'inherit'] })
  ffmpeg.on('error', reject).on('close', (code) => (code === 0 ? resolve() : reject(new Error(`FFmpeg failed: ${code}`))))
})
