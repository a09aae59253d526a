// The short sounds that come with the application: synthesised on first use, then kept.

import { join } from 'node:path'
import { USER_DATA_DIR } from '../storage/folders'
import { writeWhole } from '../storage/json-file'
import { getFfmpegPath } from '../media/ffmpeg'
import { countSoundChannels } from './media-probe'
import { runTrackedProcess } from './tracked-process'

const RUN_LIMIT_MS = 120_000

/**
 * Each tone becomes an input of its own, in the order given, and the filters below address them by
 * that number: in uplift, [0] is 261.63 Hz and [3] is 523.25 Hz. A tone added here needs its place
 * in the filter and in the count of amix.
 */
const tones = (seconds: number, hertz: number[]) => hertz.flatMap((tone) => ['-f', 'lavfi', '-i', `sine=f=${tone}:d=${seconds}`])

/** Each ends about as loud as speech in a film: FFmpeg's tones are very quiet. */
const stings: Record<string, string[]> = {
  uplift: [
    ...tones(2.6, [261.63, 329.63, 392, 523.25]), '-filter_complex',
    '[0]adelay=0,volume=0.25[a];[1]adelay=160,volume=0.25[b];[2]adelay=320,volume=0.25[c];[3]adelay=480,volume=0.25[d];' +
      '[a][b][c][d]amix=inputs=4:normalize=0,afade=t=out:st=2.0:d=0.6,aecho=0.8:0.7:55:0.3,volume=16dB',
  ],
  cinematic: [
    ...tones(3, [130.81, 261.63, 329.63, 392]), '-filter_complex',
    '[0][1][2][3]amix=inputs=4:normalize=0,volume=0.22,afade=t=in:d=0.8,afade=t=out:st=2.3:d=0.7,aecho=0.8:0.8:80:0.5,volume=16dB',
  ],
  pop: [
    ...tones(2, [523.25, 659.25, 783.99]), '-filter_complex',
    '[0]adelay=0,volume=0.3[a];[1]adelay=200,volume=0.3[b];[2]adelay=400,volume=0.3[c];' +
      '[a][b][c]amix=inputs=3:normalize=0,tremolo=f=6:d=0.5,afade=t=out:st=1.5:d=0.5,volume=13dB',
  ],
  calm: [
    ...tones(3, [220, 277.18, 329.63]), '-filter_complex',
    '[0][1][2]amix=inputs=3:normalize=0,volume=0.2,tremolo=f=3:d=0.3,afade=t=in:d=0.6,afade=t=out:st=2.3:d=0.7,volume=15dB',
  ],
  whoosh: [
    '-f', 'lavfi', '-i', 'anoisesrc=d=1.5:c=pink:a=0.4',
    '-af', 'highpass=f=300,lowpass=f=4000,afade=t=in:d=0.1,afade=t=out:st=1.0:d=0.5,volume=3',
  ],
}

/** Null when it can be neither read nor made. */
export async function ensureStingFile(trackId: string, signal?: AbortSignal): Promise<string | null> {
  // Only own keys count, so a name like "constructor" falls back to uplift as any unknown one
  // does. The file name below is therefore one of the keys above.
  const id = Object.hasOwn(stings, trackId) ? trackId : 'uplift'
  const folder = join(USER_DATA_DIR, 'intro-stings')
  const path = join(folder, `${id}.m4a`)
  // Existing is not enough: a file in which no sound channel is found, such as an empty one, is
  // made again.
  if ((await countSoundChannels(path)) > 0) return path
  // The output path is missing here because FFmpeg takes it last, and it is known only once
  // writeWhole hands it over.
  const args = ['-y', '-v', 'error', ...stings[id], '-c:a', 'aac', '-b:a', '128k', '-ar', '22050', '-ac', '1']
  // A failed run throws inside the callback, so that it is not taken for a finished file. The
  // rejection, also one after an abort, ends as null.
  return writeWhole(path, async (arriving) => {
    const run = await runTrackedProcess(getFfmpegPath(), [...args, arriving], RUN_LIMIT_MS, { signal })
    if (!run.success) throw new Error('The sound of a card could not be made')
  }).then(() => path, () => null)
}
