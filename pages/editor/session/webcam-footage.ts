import { pageObjects } from '../../shell/page-objects'
import type { EditorSession } from './editor-session'
import { isShownFilm } from './shown-film'

/** Tells the host too, whose other windows and next openings then find the same footage. */
async function setFootage(session: EditorSession, sourcePath: string | null): Promise<void> {
  const { work, document } = session.state
  session.change({ webcam: { ...document.webcam, enabled: sourcePath !== null, sourcePath, timeOffsetMs: 0 } })
  if (!work) return
  await pageObjects.appApi?.setCurrentRecordingSession(
    { videoPath: work.sourcePath, webcamPath: sourcePath, timeOffsetMs: 0 },
    { preserveProjectPath: Boolean(work.projectPath) },
  )
}

/** Lets the user choose the webcam's recording. Answers whether it has one now. */
export const linkWebcamFootage = (session: EditorSession) =>
  session.ifStillOpen(async () => pageObjects.appApi?.openVideoFilePicker().catch(() => null), async (picked) => {
    const path = picked?.success && picked.path
    if (!path) return false
    return session.ifStillOpen(() => isShownFilm(path), async (isShown) => {
      if (isShown) await setFootage(session, path)
      return isShown
    })
  })

export const removeWebcamFootage = (session: EditorSession) => setFootage(session, null)
