import { pageObjects } from '../../shell/page-objects'
import type { EditorSession } from './editor-session'

/** 0 for a file that is gone or shows nothing. The host knows: it puts the clip into the film. */
async function clipLengthMs(path: string): Promise<number> {
  const answer = await pageObjects.appApi?.probeNativeVideoMetadata(path).catch(() => null)
  return Math.round((answer?.metadata?.duration ?? 0) * 1000)
}

/** Finds out how long the films are that stand for a card. Answers how to end it. */
export function followCardClips(session: EditorSession): () => void {
  const measure = async (path: string) => {
    const { openings } = session.state
    const keep = (lengthMs: number) =>
      session.store.setState(({ cardClipLengthsMs }) => ({ cardClipLengthsMs: { ...cardClipLengthsMs, [path]: lengthMs } }))
    keep(0)
    const lengthMs = await clipLengthMs(path)
    if (session.state.openings === openings) keep(lengthMs)
  }
  const follow = () => {
    const { intro, outro } = session.state.document.introOutro
    for (const { mode, videoPath } of [intro, outro]) {
      if (mode === 'video' && videoPath && !(videoPath in session.state.cardClipLengthsMs)) void measure(videoPath)
    }
  }
  follow()
  return session.store.subscribe(follow)
}
