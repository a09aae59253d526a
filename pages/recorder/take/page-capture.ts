// A take that the page records itself: where the host has no capture program, or its program fails.

import type { AppApi } from '../../../bridge/operations'
import type { CaptureSource } from '../../../bridge/records'
import { steadyNow } from '../../../bridge/steady-time'
import { listScreens, portalId } from '../../shell/system-picker'
import {
  buildMicrophoneConstraints, microphoneBitRate, pickRecorderMimeType, screenMimeTypes, screenVideoBitRate, systemAudioBitRate,
  type MicrophoneProfile,
} from './media-choices'
import { StartAlreadyExplained, type CaptureSettings, type CursorInPicture, type ScreenCapture } from './screen-capture'
import { StreamedRecorder } from './streamed-recorder'

/** Stands for the choice that the system's own picker asks for at the start. */
export const linuxPortalSource: CaptureSource = {
  id: portalId, name: 'Linux Portal', sourceType: 'screen', display_id: '', thumbnail: null, appIcon: null,
}

export interface PageCaptureOptions extends CaptureSettings {
  takeName: string
  microphoneProfile: MicrophoneProfile
  /** The user no longer wants the take that the system still asks about. */
  calledOff: AbortSignal
  /** The cursor cannot be followed, so the picture must hold it. */
  drawCursor: boolean
  /** Something is missing from the take, which goes on. */
  onMissing: (what: 'system-audio' | 'microphone') => void
  /** The picture has ended: the user stopped sharing, or the window has gone. */
  onEnded: () => void
  onTrouble: (message: string) => void
}

const size = { width: { ideal: 3840, max: 3840 }, height: { ideal: 2160, max: 2160 }, frameRate: { ideal: 60, max: 60 } }

export async function startPageCapture(host: AppApi, source: CaptureSource, options: PageCaptureOptions): Promise<ScreenCapture> {
  if (source.id.startsWith('window:')) throw new Error('A single window cannot be recorded this way. Choose a screen instead.')
  const systemPicks = source.id === linuxPortalSource.id
  // The engine takes the only screen by itself. Among several it would ask, in a picker of which the cut bar shows nothing.
  if (source.id.startsWith('screen:fallback:') || (!systemPicks && (await listScreens(host).catch(() => [])).length > 1)) {
    throw new Error('Selected display is not available for browser capture on this system.')
  }

  const streams: MediaStream[] = []
  let mixer: Mixer | null = null
  const release = () => {
    for (const track of streams.flatMap((stream) => stream.getTracks())) track.stop()
    void mixer?.context.close().catch(() => {})
  }

  try {
    const desktop = await shareScreen(options)
    streams.push(desktop)
    const [picture] = desktop.getVideoTracks()
    if (!picture) throw new Error('Video track is not available.')
    // The engine hands over the track while the system still asks what to share.
    if (systemPicks && !(await firstPicture(picture, options.calledOff))) throw new StartAlreadyExplained('Nothing was shared.')
    await picture.applyConstraints(size).catch(() => {})

    const [systemSound] = desktop.getAudioTracks()
    if (options.systemAudioEnabled && !systemSound) options.onMissing('system-audio')
    const voice = options.microphoneEnabled ? await openMicrophone(options).catch(() => options.onMissing('microphone')) : undefined
    if (voice) streams.push(voice)
    const [voiceSound] = voice?.getAudioTracks() ?? []
    if (systemSound && voiceSound) mixer = mix(systemSound, voiceSound)
    const sound = mixer?.track ?? systemSound ?? voiceSound

    const { width = 1920, height = 1080 } = picture.getSettings()
    const videoBitsPerSecond = screenVideoBitRate(width - (width % 2), height - (height % 2))
    const audioBitsPerSecond = sound && (systemSound ? systemAudioBitRate : microphoneBitRate)
    const recorder = await StreamedRecorder.open(host, new MediaStream(sound ? [picture, sound] : [picture]), {
      baseName: options.takeName,
      mimeType: pickRecorderMimeType(screenMimeTypes),
      videoBitsPerSecond,
      ...(audioBitsPerSecond && { audioBitsPerSecond }),
      bitsPerSecond: videoBitsPerSecond + (audioBitsPerSecond ?? 0),
      onTrouble: options.onTrouble,
    })
    picture.addEventListener('ended', options.onEnded)
    const startedAtMs = recorder.start()

    const end = async () => {
      picture.removeEventListener('ended', options.onEnded)
      // Before the tracks end, or the last pictures are lost.
      await recorder.stop()
      release()
    }
    const store = async () => {
      await end()
      // Ends the cursor's record too, which is stored with the video.
      await host.setRecordingState(false).catch(() => {})
      return recorder.store()
    }
    return {
      videoPath: recorder.path,
      startedAtMs,
      cursor: cursorInPicture(picture, systemPicks),
      native: false,
      needsMicrophoneTrack: false,
      pause: async () => (recorder.pause(), steadyNow()),
      resume: async () => (recorder.resume(), steadyNow()),
      store,
      complete: async () => {},
      recover: store,
      async discard() {
        void host.setRecordingState(false).catch(() => {})
        await end()
        await recorder.discard()
      },
    }
  } catch (error) {
    release()
    throw error
  }
}

async function shareScreen({ systemAudioEnabled, drawCursor }: PageCaptureOptions): Promise<MediaStream> {
  const request = (audio: boolean) =>
    navigator.mediaDevices.getDisplayMedia({
      video: { ...size, displaySurface: 'monitor', cursor: drawCursor ? 'always' : 'never' } as MediaTrackConstraints,
      audio,
      selfBrowserSurface: 'exclude',
      surfaceSwitching: 'exclude',
    } as DisplayMediaStreamOptions)
  if (!systemAudioEnabled) return request(false)
  return request(true).catch(() => request(false))
}

/** False when the track ends before it shows anything. */
async function firstPicture(track: MediaStreamTrack, calledOff: AbortSignal): Promise<boolean> {
  const stop = () => track.stop()
  if (calledOff.aborted) stop()
  calledOff.addEventListener('abort', stop)
  const pictures = new MediaStreamTrackProcessor({ track: track as MediaStreamVideoTrack }).readable.getReader()
  const { value } = await pictures.read()
  value?.close()
  void pictures.cancel()
  calledOff.removeEventListener('abort', stop)
  return value !== undefined
}

const openMicrophone = ({ microphoneDeviceId, microphoneProfile }: PageCaptureOptions) =>
  navigator.mediaDevices.getUserMedia(buildMicrophoneConstraints(microphoneDeviceId, microphoneProfile))

interface Mixer { context: AudioContext; track: MediaStreamTrack }

/** Both in one track, the voice a little louder. */
function mix(system: MediaStreamTrack, voice: MediaStreamTrack): Mixer {
  const context = new AudioContext({ sampleRate: 48_000 })
  const output = context.createMediaStreamDestination()
  const gain = new GainNode(context, { gain: 1.4 })
  context.createMediaStreamSource(new MediaStream([system])).connect(output)
  context.createMediaStreamSource(new MediaStream([voice])).connect(gain).connect(output)
  return { context, track: output.stream.getAudioTracks()[0] }
}

/**
 * Two cursors are worse than one that cannot be styled, so a track that says nothing counts as holding it. Where the system
 * picks, the engine says "never" and films it all the same.
 */
function cursorInPicture(picture: MediaStreamTrack, systemPicks: boolean): CursorInPicture {
  const { cursor } = picture.getSettings() as MediaTrackSettings & { cursor?: string }
  const drawn = systemPicks || cursor !== 'never'
  return { hideOverlayCursorByDefault: drawn, nativeCaptureUnavailable: drawn }
}
