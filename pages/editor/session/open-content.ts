import { toast } from 'sonner'
import { errorText, failureText } from '../../../bridge/error-text'
import { fileUrlToPath } from '../../shell/file-url'
import { deepEqual } from '../../model/deep-equal'
import { edit } from '../../model/editor-document'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { isProjectFile, projectEditorState } from '../../model/project-file'
import { defaultWebcamSettings, type WebcamSettings } from '../../model/bubble'
import { defaultAutoCaptionSettings } from '../../model/captions'
import type { ArrivingPart, RecordingProjectResult, RecordingSession } from '../../../bridge/records'
import { presentWallpaper } from '../../render/assets/asset-sources'
import { loadEditorPreferences, loadStartingPreferences } from '../../shell/editor-preferences'
import { resolveMediaUrl } from '../../shell/media-url'
import { pageObjects } from '../../shell/page-objects'
import { fetchRecordingNotes } from '../../shell/recording-notes'
import { warnUntilRead } from '../../shell/warn-until-read'
import { forgetStaleAvatar, readAvatar } from './avatar-memory'
import type { EditorSession } from './editor-session'

/** What the window's address asks to open in place of the host's current recording. */
export interface OpeningRequest {
  automated: boolean
  projectPath: string | null
  videoPath: string | null
  webcamPath: string | null
  webcamShadow?: number
  webcamSize?: number
}

type Footage = Pick<WebcamSettings, 'sourcePath' | 'timeOffsetMs'>

const footageOf = ({ webcamPath, timeOffsetMs }: RecordingSession, usualOffsetMs = 0): Footage =>
  webcamPath
    ? { sourcePath: fileUrlToPath(webcamPath), timeOffsetMs: timeOffsetMs ?? usualOffsetMs }
    : { sourcePath: null, timeOffsetMs: 0 }

/** Footage and offset are the recording's; the bubble shows by itself only when footage newly appears. */
const withFootage = (webcam: WebcamSettings, footage: Footage): WebcamSettings => ({
  ...webcam,
  ...footage,
  enabled: footage.sourcePath !== null && (webcam.enabled || webcam.sourcePath === null),
})

/** What the user has linked comes first; a recording's own camera only fills in where there is none. */
const joinFootage = (webcam: WebcamSettings, footage: Footage): WebcamSettings =>
  webcam.sourcePath === null || webcam.sourcePath === footage.sourcePath ? withFootage(webcam, footage) : webcam

/** The host tells that a recording's camera has been stored, or could not be. */
export function takeRecordingSession(session: EditorSession, recording: RecordingSession | null): void {
  const { work, document } = session.state
  if (!recording || !work || fileUrlToPath(recording.videoPath) !== work.sourcePath) return
  // No news, and the user may have taken it out: other projects of the same recording show it.
  if (document.webcam.sourcePath === null && recording.webcamPath && recording.webcamPath === work.leftOutCamera) return
  const ownCamera = `${work.sourcePath.replace(/\.\w+$/, '')}-webcam.`
  const join = ({ webcam }: { webcam: WebcamSettings }) => {
    const footage = footageOf(recording, webcam.timeOffsetMs)
    return webcam.sourcePath?.startsWith(ownCamera) ? withFootage(webcam, footage) : joinFootage(webcam, footage)
  }
  if (deepEqual(join(document), document.webcam)) return
  session.complete((before) => ({ document: edit(before, { webcam: join(before) }) }))
}

const arrivingPartsOf = async (sourcePath: string): Promise<readonly ArrivingPart[]> =>
  (await pageObjects.appApi?.getArrivingParts(sourcePath).catch(() => null))?.parts ?? []

const NOTICE_ID = 'recording-notice'

/** Who left a take to itself learns why it has ended; the notice waits for them. */
function tellNotice({ notice }: RecordingSession): void {
  if (notice) warnUntilRead(notice, NOTICE_ID)
  else toast.dismiss(NOTICE_ID)
}

/** Opens a recording without any edits of its own: the look is the user's, everything else starts empty. */
async function openFresh(session: EditorSession, path: string, options: { footage?: Footage; awaitsAutoZooms?: boolean; webcam?: Partial<WebcamSettings> } = {}): Promise<void> {
  const sourcePath = fileUrlToPath(path)
  await fetchRecordingNotes(sourcePath)
  await forgetStaleAvatar(sourcePath)
  const document = normalizeEditorState(await loadStartingPreferences())
  const footage = options.footage ?? { sourcePath: null, timeOffsetMs: 0 }
  const webcam = withFootage({ ...(document.webcam ?? defaultWebcamSettings), sourcePath: null }, footage)
  session.open({
    work: { sourcePath, projectPath: null, projectId: null, revision: null, isStored: false },
    videoUrl: await resolveMediaUrl(sourcePath),
    state: {
      ...document,
      wallpaper: await presentWallpaper(document.wallpaper),
      zoomRegions: [], trimRegions: [], clipRegions: [], clipTransitions: [], speedRegions: [], annotationRegions: [], cutBlurs: [], audioRegions: [],
      autoCaptions: [],
      autoCaptionSettings: { ...(document.autoCaptionSettings ?? defaultAutoCaptionSettings), enabled: false },
      backgroundMusic: null,
      sourceAudioTrackSettingsByClip: {},
      defaultSourceAudioTrackSettings: {},
      webcam: { ...webcam, ...options.webcam },
    },
    awaitsAutoZooms: options.awaitsAutoZooms,
    // Last of all: from here on each change is heard.
    arriving: await arrivingPartsOf(sourcePath),
    avatar: readAvatar(sourcePath),
  })
}

/** Tells the host which recording is worked on, so that its other windows and services work on the same. */
export async function announceRecording(sourcePath: string, webcam: WebcamSettings, projectPath: string | null): Promise<void> {
  const host = pageObjects.appApi!
  const keepProject = { preserveProjectPath: Boolean(projectPath) }
  const { sourcePath: webcamPath, timeOffsetMs } = webcam
  if (webcamPath) await host.setCurrentRecordingSession({ videoPath: sourcePath, webcamPath, timeOffsetMs }, keepProject)
  else await host.setCurrentVideoPath(sourcePath, keepProject)
}

/** Puts a project into the session; false when it is none. Asks the host to make its recording the current one. */
export async function applyProjectFile(
  session: EditorSession,
  { project, path: projectPath = null, revision, isWebcamRemoved }: Pick<RecordingProjectResult, 'revision' | 'isWebcamRemoved'> & { project?: unknown; path?: string | null },
  recording?: RecordingSession,
): Promise<boolean> {
  if (!isProjectFile(project)) return false
  const sourcePath = fileUrlToPath(project.videoPath)
  await fetchRecordingNotes(sourcePath)
  await forgetStaleAvatar(sourcePath)
  const stored = projectEditorState(project, (project.editor.wallpaper ? loadEditorPreferences() : await loadStartingPreferences()) as never)
  const state = recording && !isWebcamRemoved ? { ...stored, webcam: joinFootage(stored.webcam, footageOf(recording)) } : stored
  const videoUrl = await resolveMediaUrl(sourcePath)
  if (!recording) await announceRecording(sourcePath, state.webcam, projectPath)
  const current = recording ?? (await pageObjects.appApi!.getCurrentRecordingSession().catch(() => null))?.session
  const arriving = await arrivingPartsOf(sourcePath)
  const leftOutCamera = state.webcam.sourcePath === null ? current?.webcamPath : null
  const work = { sourcePath, projectPath, projectId: project.projectId ?? null, revision, isStored: true, isEdited: project.edited !== false, leftOutCamera }
  session.open({ work, videoUrl, state, avatar: readAvatar(sourcePath), arriving })
  session.applySessionFlags(current)
  return true
}

/** Fills the session once, from what the window's address names or else from what the host holds. */
export async function loadInitialEditorContent(session: EditorSession, request: OpeningRequest): Promise<void> {
  try {
    const loadError = await openFirst(session, request)
    if (loadError) session.store.setState({ loadError })
  } catch (error) {
    session.store.setState({ loadError: `Error loading video: ${errorText(error)}` })
  } finally {
    session.store.setState({ loading: false })
  }
}

/** Answers why nothing could be opened. */
async function openFirst(session: EditorSession, request: OpeningRequest): Promise<string | null> {
  const host = pageObjects.appApi
  if (!host) return 'The editor opens recordings only inside the application.'
  const { automated, projectPath, videoPath, webcamPath } = request
  const awaitsAutoZooms = session.state.autoApplyFreshRecordingAutoZooms
  const footage: Footage = { sourcePath: webcamPath ? fileUrlToPath(webcamPath) : null, timeOffsetMs: 0 }

  if (automated && projectPath) {
    const answer = await host.openProjectFileAtPath(projectPath)
    if (!answer.success || !answer.project) {
      return `Smoke export failed to load project ${projectPath}: ${answer.error ?? answer.message ?? 'unknown error'}`
    }
    const applied = await applyProjectFile(session, { ...answer, path: answer.path ?? projectPath })
    return applied ? null : `Smoke export could not apply project ${projectPath}`
  }
  if (automated) {
    if (!videoPath) return 'Smoke export input path is missing.'
    const { webcamShadow, webcamSize } = request
    const webcam = { ...(webcamShadow === undefined ? {} : { shadow: webcamShadow }), ...(webcamSize === undefined ? {} : { size: webcamSize }) }
    await openFresh(session, videoPath, { footage, webcam })
    return null
  }
  if (videoPath) {
    await openFresh(session, videoPath, { footage, awaitsAutoZooms })
    return null
  }

  const project = await host.loadCurrentProjectFile()
  if (project.success && (await applyProjectFile(session, project))) return null
  // Its recording alone would look as if everything else were lost.
  if (project.path) return failureText(project, 'The project could not be opened.')

  const { session: recording } = await host.getCurrentRecordingSession()
  if (recording?.videoPath) {
    tellNotice(recording)
    const own = await host.loadRecordingProject(fileUrlToPath(recording.videoPath))
    // Its edits have gone on in a project of their own, which says itself what belongs to it.
    if (own.success && (await applyProjectFile(session, own, own.path ? undefined : recording))) {
      if (own.projectOutOfReach) warnUntilRead(`The edits of this recording have gone on in “${own.projectOutOfReach}”, on a disk that is missing now. What you see here is older. Connect the disk and open the recording again: changes made here become a second version.`)
      return null
    }
    if (own.error?.includes('ENAMETOOLONG')) return 'The name of this film is too long for the files that are kept beside it. Give it a shorter name and open it again.'
    if (own.error) return `The edits of this recording cannot be read just now, so nothing has been changed. Try again later. (${own.error})`
    if (own.keptBroken) warnUntilRead(`The edits of this recording are damaged, so it opens without them. They are kept in ${own.keptBroken}.`)
    await openFresh(session, recording.videoPath, { footage: footageOf(recording), awaitsAutoZooms })
    session.applySessionFlags(recording)
    return null
  }

  const { path } = await host.getCurrentVideoPath()
  if (!path) return 'No video to load. Please record or select a video.'
  await openFresh(session, path)
  session.applySessionFlags(null)
  return null
}
