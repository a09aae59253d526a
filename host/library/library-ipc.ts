// The channels by which pages find, open, save and delete recordings and projects.

import { dirname } from 'node:path'
import { appApiOperations as operations } from '../../bridge/operations'
import { handle } from '../bridge'
import { stat } from '../storage/answering-files'
import { DEFAULT_RECORDINGS_DIR } from '../storage/folders'
import { errorText } from '../../bridge/error-text'
import { getDesktop } from '../running-desktop'
import { announceStoredParts, arrivingParts } from './arriving-parts'
import { getVideoAudioFallbackPaths } from './companion-audio'
import { currentRecording } from './current-recording'
import { openAudioFilePicker, openVideoFilePicker } from './media-pickers'
import {
  deleteProject, getProjectsDirectory, listProjectFiles, loadCurrentProjectFile, loadProjectFile, loadRecordingProject,
  openProjectFileAtPath, openProjectsDirectory,
} from './project-library'
import { deleteRecording, deleteRecordingFile, getRecordedVideoPath, getRecordingThumbnail, getRecordingUses, listRecordings } from './recording-library'
import { clearCurrentVideo, keepLateSession, resolveRecordingSession, setCurrentRecordingSession, setCurrentVideoPath, writeSessionSidecar } from './recording-session'
import { loadRecordingNotes, saveRecordingNotes } from './recording-notes'
import { getRecordingsDir, setRecordingsDir } from './recordings-folder'
import { saveProjectFile, saveProjectFileNamed, saveRecordingProject } from './save-project'
import { requireNamedVideo } from './side-files'
import { isLetGoBar } from '../windows/hud-window'
import { whyNotWritten } from '../storage/plain-failure'

/**
 * Each group of channels has a function of its own. The two pickers belong to none of them and are
 * passed as they are, because they take the asking page as their first argument and make it the
 * parent of the dialog.
 */
export function registerLibraryIpc(): void {
  registerProjectFiles()
  registerRecordingsFolder()
  registerRecordings()
  registerCurrentRecording()
  handle(operations.openVideoFilePicker, openVideoFilePicker)
  handle(operations.openAudioFilePicker, openAudioFilePicker)
}

function registerRecordings(): void {
  handle(operations.listRecordings, listRecordings)
  handle(operations.getRecordedVideoPath, getRecordedVideoPath)
  // A handler gets the asking page first and then what that page sent. The library function wants
  // only the path, so the page is dropped here; passed on directly, it would land in the place of
  // the path.
  handle(operations.getRecordingThumbnail, (_page, videoPath) => getRecordingThumbnail(videoPath))
  handle(operations.getVideoAudioFallbackPaths, (_page, videoPath) => getVideoAudioFallbackPaths(videoPath))
  handle(operations.getRecordingUses, (_page, videoPath) => getRecordingUses(videoPath))
  handle(operations.deleteRecording, (_page, videoPath) => deleteRecording(videoPath))
  handle(operations.deleteRecordingFile, (_page, path) => deleteRecordingFile(path))
}

function registerProjectFiles(): void {
  // Handed over with the page in front, because this save may have to ask for a place in a dialog.
  // The named save below takes its file name from what was typed, so it gets the page's arguments
  // alone.
  handle(operations.saveProjectFile, saveProjectFile)
  handle(operations.saveProjectFileNamed, (_page, ...project) => saveProjectFileNamed(...project))
  handle(operations.loadProjectFile, loadProjectFile)
  handle(operations.loadCurrentProjectFile, loadCurrentProjectFile)
  handle(operations.openProjectFileAtPath, (_page, path) => openProjectFileAtPath(path))
  handle(operations.listProjectFiles, listProjectFiles)
  handle(operations.deleteProject, (_page, path) => deleteProject(path))
  handle(operations.getProjectsDirectory, getProjectsDirectory)
  handle(operations.openProjectsDirectory, openProjectsDirectory)
  handle(operations.saveRecordingProject, async (_page, videoPath, ...project) => {
    // Comes before the save, so that a refused video path ends the call while nothing has been
    // written yet.
    await requireNamedVideo(videoPath)
    return saveRecordingProject(videoPath, ...project)
  })
  // Needs no check in front of it, unlike the save: loading calls `requireNamedVideo` itself and
  // takes a refusal as a reason to leave a broken file where it is, not as a failure.
  handle(operations.loadRecordingProject, (_page, videoPath) => loadRecordingProject(videoPath))
  handle(operations.loadRecordingNotes, (_page, videoPath) => loadRecordingNotes(videoPath))
  handle(operations.saveRecordingNotes, (_page, ...notes) => saveRecordingNotes(...notes))
}

function registerRecordingsFolder(): void {
  handle(operations.getRecordingsDirectory, async () => {
    try {
      const path = await getRecordingsDir()
      return { success: true, path, isDefault: path === DEFAULT_RECORDINGS_DIR }
    } catch (error) {
      // A failure still carries a path, the default folder, so that a page has something to show
      // beside the error.
      return { success: false, path: DEFAULT_RECORDINGS_DIR, isDefault: true, error: errorText(error) }
    }
  })

  handle(operations.chooseRecordingsDirectory, async (page) => {
    try {
      // The dialog has to open also when the present folder cannot be told, for choosing another
      // one is the way out of that. It then starts in the default folder, which a canceled answer
      // also names.
      const current = await getRecordingsDir().catch(() => DEFAULT_RECORDINGS_DIR)
      const picked = await getDesktop().dialogs.open({ parent: page, title: 'Choose recordings folder', folder: current, pick: 'folder' })
      // Null and an empty list both mean that nothing was picked. The setting stays as it was.
      if (!picked?.[0]) return { success: false, canceled: true, path: current }
      const path = await setRecordingsDir(picked[0])
      return { success: true, path, isDefault: path === DEFAULT_RECORDINGS_DIR }
    } catch (error) {
      return { success: false, error: whyNotWritten(error), message: 'Failed to set recordings folder' }
    }
  })

  handle(operations.openRecordingsFolder, async () => {
    try {
      await getDesktop().system.openPath(await getRecordingsDir())
      return { success: true }
    } catch (error) {
      console.error('Failed to open recordings folder:', error)
      return { success: false, error: errorText(error), message: 'Failed to open recordings folder.' }
    }
  })

  handle(operations.revealInFolder, async (_page, path) => {
    try {
      await getDesktop().system.revealFile(path)
      return { success: true }
    } catch (failure) {
      console.error(`Error revealing item in folder: ${path}`, failure)
      // The second try, when the file itself cannot be shown: for `/films/a.mp4` that is `/films`.
      // For something below a file, such as `/films/a.mp4/x`, it would be `/films/a.mp4`, which
      // the check for a folder turns down before anything is opened.
      const folder = dirname(path)
      try {
        // A page may ask for something "below" a file: some desktops would run that.
        if (!(await stat(folder)).isDirectory()) throw new Error('This is no folder')
        await getDesktop().system.openPath(folder)
        return { success: true, message: 'Could not reveal item, but opened directory.' }
      } catch (error) {
        console.error(`Error opening directory: ${folder}`, error)
        // Tells why the file could not be revealed, not why its folder could not be opened: the
        // first is what the page asked for. The second is only logged.
        return { success: false, error: errorText(failure) }
      }
    }
  })
}

function registerCurrentRecording(): void {
  handle(operations.setCurrentVideoPath, async (page, path, options) => {
    if (isLetGoBar(page)) {
      // `preserveProjectPath` speaks of the open project and is no part of a session, so it is
      // taken out before the rest is spread. What the page tells comes last and wins over what was
      // found on disk. The current recording is not set on this path.
      const { preserveProjectPath: _, ...told } = options ?? {}
      await keepLateSession({ ...(await resolveRecordingSession(path)), videoPath: path, ...told })
      return { success: true }
    }
    const session = await setCurrentVideoPath(path, options)
    return { success: true, webcamPath: session.webcamPath ?? null }
  })
  handle(operations.setCurrentRecordingSession, async (page, session, options) => {
    // With a session, a let-go bar only has it kept, while other pages make it the current one.
    // Without a session the current video is cleared.
    if (session && isLetGoBar(page)) await keepLateSession(session)
    else if (session) await setCurrentRecordingSession(session, options)
    else clearCurrentVideo()
    return { success: true }
  })
  handle(operations.getArrivingParts, (_page, videoPath) => ({ success: true, parts: arrivingParts(videoPath) }))
  // Runs once, at registration, and not whenever a page asks for the parts.
  announceStoredParts()
  handle(operations.noteRunningTake, async (_page, session) => {
    await requireNamedVideo(session.videoPath)
    // Only writes the session down beside its video. The take does not become the current
    // recording by this.
    await writeSessionSidecar(session)
    return { success: true }
  })
  handle(operations.getCurrentRecordingSession, () => {
    const { session } = currentRecording
    // That nothing is open is an ordinary answer without an error text, so a page has to look at
    // `success` before it reads the session.
    return session ? { success: true, session } : { success: false }
  })
  handle(operations.getCurrentVideoPath, () => {
    const { videoPath } = currentRecording
    return videoPath ? { success: true, path: videoPath } : { success: false }
  })
  handle(operations.clearCurrentVideoPath, () => {
    clearCurrentVideo()
    return { success: true }
  })
}
