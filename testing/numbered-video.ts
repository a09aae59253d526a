// A test video whose frames carry their own number and whose sound marks each second, so that a test can tell from a
// finished file which moment of the source it shows and plays.

import { execFile } from 'node:child_process'
import { mkdir, readFile, rename, stat, writeFile } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { promisify } from 'node:util'
import { NUMBER_BITS } from './frame-number'

const run = promisify(execFile)

export interface NumberedVideo {
  seconds: number
  fps?: number
  width?: number
  height?: number
  /** A beep of 50 ms at each full second. Default true. */
  sound?: boolean
  /** Codec and muxer arguments in place of H.264 and AAC. */
  encoding?: string[]
}

const cacheFolder = resolve(import.meta.dirname, '../.cache/media')

/** Makes a file, or finds it from an earlier run. Returns its path. `make` gets another one: nobody may see it half done. */
async function made(name: string, make: (unfinished: string) => Promise<unknown>): Promise<string> {
  const path = resolve(cacheFolder, name)
  if (await stat(path).catch(() => null)) return path
  await mkdir(dirname(path), { recursive: true })
  const unfinished = path.replace(/(\.\w+)$/, `.${process.pid}$1`)
  await make(unfinished)
  await rename(unfinished, path)
  return path
}

const ffmpeg = (...args: string[]) => run('ffmpeg', ['-v', 'error', '-y', ...args])

/** Returns the video's path. */
export async function makeNumberedVideo(name: string, options: NumberedVideo): Promise<string> {
  const { seconds, fps = 30, width = 320, height = 180, sound = true } = options
  const bit = Math.floor(width / NUMBER_BITS)
  // One square for each bit, from the left, in the middle of the picture, and a band that moves for the eye.
  const squares = Array.from({ length: NUMBER_BITS }, (_, index) =>
    `drawbox=x=${index * bit}:y=${Math.round(height / 4)}:w=${bit}:h=${Math.round(height / 2)}:color=white:t=fill:enable='gte(mod(floor(n/${2 ** index}),2),1)'`)
  const picture = `color=c=black:s=${width}x${height}:r=${fps}:d=${seconds},${squares.join(',')}`
  const beep = `aevalsrc='0.6*sin(2*PI*1000*t)*lt(mod(t,1),0.05)':s=48000:d=${seconds}`
  const encoding = options.encoding ?? ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '16', '-g', '30', '-pix_fmt', 'yuv420p', '-c:a', 'aac']

  return made(name, (unfinished) => ffmpeg('-f', 'lavfi', '-i', picture, ...(sound ? ['-f', 'lavfi', '-i', beep] : []), '-t', String(seconds), ...encoding, unfinished))
}

/** A numbered video copied by FFmpeg without decoding it, as programs do that trim or join films. `copying` has the inputs. */
export const makeCopiedVideo = (name: string, copying: (source: string) => string[], encoding?: string[]): Promise<string> =>
  made(name, async (unfinished) => {
    const source = await makeNumberedVideo(`source-of-${name}`, { seconds: 3, encoding })
    await ffmpeg(...copying(source), '-c', 'copy', unfinished)
  })

/** A video that `encoding` makes of six numbered seconds, changed byte by byte as FFmpeg would not write it. */
export const makeDamagedVideo = (name: string, encoding: string[], damage: (file: Buffer) => Buffer): Promise<string> =>
  made(name, async (unfinished) => {
    const source = await makeNumberedVideo(`source-of-${name}`, { seconds: 6, encoding })
    await writeFile(unfinished, damage(await readFile(source)))
  })

/** An MP4 of FFmpeg's as programs leave it that cut without encoding: all is there, and a list says which seconds play. */
export function withEdits(file: Buffer, edits: [fromSec: number, toSec: number][]): Buffer {
  const playsMs = edits.reduce((sum, [from, to]) => sum + (to - from) * 1000, 0)
  const changed = (bytes: Buffer, unitsPerSec: number): Buffer => {
    const boxes: Buffer[] = []
    for (let at = 0; at < bytes.length;) {
      const size = bytes.readUInt32BE(at)
      const kind = bytes.toString('latin1', at + 4, at + 8)
      let body: Buffer = Buffer.from(bytes.subarray(at + 8, at + size))
      at += size
      if (kind === 'trak') body = changed(body, body.readUInt32BE(body.indexOf('mdhd') + 16))
      if (kind === 'moov' || kind === 'edts') body = changed(body, unitsPerSec)
      if (kind === 'mvhd' || kind === 'tkhd') body.writeUInt32BE(playsMs, kind === 'mvhd' ? 16 : 20)
      if (kind === 'elst') {
        const leadIn = body.readInt32BE(12)
        body = Buffer.from(Uint32Array.of(0, edits.length, ...edits.flatMap(([from, to]) => [(to - from) * 1000, from * unitsPerSec + leadIn, 0x10000])).buffer).swap32()
      }
      const head = Buffer.from([0, 0, 0, 0, ...Buffer.from(kind)])
      head.writeUInt32BE(body.length + 8)
      boxes.push(head, body)
    }
    return Buffer.concat(boxes)
  }
  const index = file.lastIndexOf('moov') - 4
  return Buffer.concat([file.subarray(0, index), changed(file.subarray(index), 0)])
}

/**
 * AAC as HE-AAC: each frame says that its upper half of the tones is described apart, and decoders double the rate that the
 * header names. The description is empty here, as at the beginning of a stream.
 */
export function asHighEfficiency(file: Buffer): Buffer {
  const bitsOf = (bytes: Buffer) => Array.from(bytes, (byte) => byte.toString(2).padStart(8, '0')).join('')
  const frames: Buffer[] = []
  for (let at = 0; at < file.length;) {
    const header = Buffer.from(file.subarray(at, at + 7))
    const length = ((header[3]! & 3) << 11) | (header[4]! << 3) | (header[5]! >> 5)
    const bits = bitsOf(file.subarray(at + 7, at + length))
    at += length
    // An element that fills up, with one byte, of the kind for the upper tones; then the mark of the end, which was there before.
    const changed = `${bits.slice(0, bits.lastIndexOf('111'))}110${'0001'}${'1101'}0000111`
    const body = Buffer.from((changed.padEnd(Math.ceil(changed.length / 8) * 8, '0').match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)))
    const whole = body.length + 7
    header[3] = (header[3]! & 0xfc) | (whole >> 11)
    header[4] = (whole >> 3) & 0xff
    header[5] = (header[5]! & 0x1f) | ((whole & 7) << 5)
    frames.push(header, body)
  }
  return Buffer.concat(frames)
}

/** The last filters of a film in the colour space of high definition, which every version of FFmpeg also writes down. */
export const toHighDefinition = 'scale=out_color_matrix=bt709:out_range=tv,format=yuv420p,setparams=colorspace=bt709:color_primaries=bt709:color_trc=bt709:range=tv'

/** Two seconds of moving colours and fine lines, in the colour space of high definition. */
export const makeColourVideo = (name: string): Promise<string> =>
  made(name, (unfinished) => ffmpeg('-f', 'lavfi', '-i', `testsrc2=s=640x360:r=30:d=2,${toHighDefinition}`, '-c:v', 'libx264', '-crf', '12', unfinished))

/** A second of skin colour with nothing to its right, in a file that doesn't say how its colours are meant. */
export const makeCutOutVideo = (name: string): Promise<string> =>
  made(name, (unfinished) => ffmpeg(
    '-f', 'lavfi', '-i', 'color=c=black@0:s=160x120:r=10:d=1,format=yuva420p,drawbox=w=80:h=120:color=0xE0A078:t=fill:replace=1',
    '-pix_fmt', 'yuva420p', '-c:v', 'libvpx-vp9', '-auto-alt-ref', '0', unfinished,
  ))

/** The numbered video as a phone stores it that was held upright: lying on its side, with a note to turn it clockwise. */
export const makeTurnedVideo = (name: string, options: NumberedVideo): Promise<string> =>
  made(name, async (unfinished) => {
    const lying = await makeNumberedVideo(`lying-${name}`, { ...options, encoding: ['-vf', 'transpose=cclock', '-c:v', 'libx264', '-crf', '16', '-pix_fmt', 'yuv420p'] })
    const file = await readFile(lying)
    // The track header's matrix; FFmpeg's own way to write it has changed with its versions.
    const matrix = file.indexOf('tkhd') + 44
    for (const [index, value] of [0, 1, 0, -1, 0].entries()) file.writeInt32BE(value * 0x10000, matrix + index * 4)
    await writeFile(unfinished, file)
  })
