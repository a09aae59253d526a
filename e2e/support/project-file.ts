// Projects as the application stores them.

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { bareLook } from '../../testing/made-media'
import { writeShortVideo } from '../../testing/short-video'

/** The picture is the recording and nothing else, so that frames can be read. */
export const plainLook = { ...bareLook, aspectRatio: 'native' }

export function writeProject(path: string, videoPath: string, editor: object): void {
  writeFileSync(path, JSON.stringify({ version: 1, videoPath, editor }))
}

/** A film of moving colours and its project, where Home looks for them. */
export async function makeProject(userDataDir: string, seconds: number, editor: object = {}): Promise<{ project: string; video: string }> {
  const recordings = join(userDataDir, 'recordings')
  mkdirSync(join(recordings, 'Projects'), { recursive: true })
  const [project, video] = [join(recordings, 'Projects', 'Film.tavrix'), join(recordings, 'film.mp4')]
  await writeShortVideo(video, seconds, ['-pix_fmt', 'yuv420p'])
  writeProject(project, video, editor)
  return { project, video }
}
