// Speaks in tones: one for each part of the script, as long as reading it would take.

import type { Accounts } from './accounts'
import type { Routes } from '../stand-in-service'

const SAMPLE_RATE = 16_000
const SEC_PER_LETTER = 0.06
const PAUSE_SEC = 0.25
const PITCHES_HZ = [440, 554, 659, 880]

interface Part { atSec: number; text: string }

/** What stands before the first mark is spoken from the start. */
function partsOf(script: string): Part[] {
  const [lead, ...rest] = script.split(/\[@(\d{1,3}:[0-5]\d(?:\.\d)?)\]/)
  const parts: Part[] = lead.trim() ? [{ atSec: 0, text: lead.trim() }] : []
  for (let index = 0; index < rest.length; index += 2) {
    const [minutes, seconds] = rest[index].split(':').map(Number)
    parts.push({ atSec: minutes * 60 + seconds, text: rest[index + 1].trim() })
  }
  return parts
}

/**
 * For each part, atSec is its moment in the video and spokenSec its start within the sound. The
 * latter is read off the samples so far, so parts must be handled in order.
 */
export function speak(script: string, pace = 1): { wav: Buffer; segments: { atSec: number; spokenSec: number }[] } {
  const samples: number[] = []
  const segments = partsOf(script).map(({ atSec, text }, index) => {
    const spokenSec = samples.length / SAMPLE_RATE
    // Twenty letters last 1.2 seconds, which is 19,200 samples, or 9,600 at pace 2. The minimum of
    // 0.3 seconds is divided by the pace too, but the pause after each part is not.
    const length = Math.round(SAMPLE_RATE * Math.max(0.3, text.length * SEC_PER_LETTER) / pace)
    const step = 2 * Math.PI * PITCHES_HZ[index % PITCHES_HZ.length] / SAMPLE_RATE
    for (let at = 0; at < length; at++) samples.push(Math.round(8000 * Math.sin(at * step)))
    for (let at = 0; at < PAUSE_SEC * SAMPLE_RATE; at++) samples.push(0)
    return { atSec, spokenSec }
  })
  return { wav: wavOf(Int16Array.from(samples)), segments }
}

function wavOf(samples: Int16Array): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  // The size leaves out the first eight bytes of the file, hence 36 of the 44 header bytes plus
  // the samples.
  header.writeUInt32LE(36 + samples.byteLength, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(SAMPLE_RATE, 24)
  header.writeUInt32LE(SAMPLE_RATE * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.byteLength, 40)
  // Takes the whole underlying buffer, so the array must not be a view of a larger one.
  return Buffer.concat([header, Buffer.from(samples.buffer)])
}

export function voiceRoutes(accounts: Accounts): Routes {
  return {
    'POST /api/v1/tavrix/narrate': ({ headers, body }) => {
      // The bearer value is looked up as a reporting session here, not as an owner's token.
      if (!accounts.reposOfSession(headers.authorization?.replace(/^Bearer /, '') ?? '')) return { status: 401, error: 'Sign in to have scripts spoken.' }
      const { text, pace } = body as { text: string; pace?: number }
      const { wav, segments } = speak(text, pace)
      return { content: wav, headers: { 'content-type': 'audio/wav', 'x-narration-segments': JSON.stringify(segments) } }
    },
  }
}
