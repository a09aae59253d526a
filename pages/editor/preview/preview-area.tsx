/*
 * Fits the edited video into the space available and connects its player to the editor. Document
 * and session values are turned into a scene and passed down to `VideoPlayback`; what the player
 * reports, such as time, duration, readiness and choices made in the picture, goes back to the
 * session and the transport. Over the player lie a cover until it is ready, a note while an export
 * suspends it, and the handles for avatar and annotations.
 */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { setZoomFocus } from '../../model/zoom-edits'
import { hasOnlySound } from '../../render/preview/preview-player'
import { VideoPlayback } from '../../render/preview/video-playback'
import { useMediaUrl } from '../../media/use-media-url'
import { useI18n } from '../../shell/i18n'
import { LoadingRing } from '../../shell/ui/loading-ring'
import { CardAtPlayhead } from '../cards/card-at-playhead'
import { useDocumentBesideCards, useEditor, useSession, useTransport } from '../editor'
import { selectedId } from '../../model/selection'
import { selectZoom } from '../../model/selection-edits'
import { isRunning } from '../export/export-stage'
import { playedTimelineOf } from '../session/editor-session'
import { AnnotationBoxes } from './annotation-boxes'
import { AvatarHandle } from './avatar-handle'
import { editedScene, frameRatio, telemetryInputs, telemetryOf } from '../scene/edited-scene'

/** The edited video, as large as its place allows. */
export function PreviewArea() {
  const document = useDocumentBesideCards()
  const videoSize = useSession((state) => state.videoSize)
  // Serves as the key of `Preview`, so another opening mounts a new player instead of carrying
  // over the old one's state.
  const openings = useSession((state) => state.openings)
  // Width by height. The frame takes the full width unless the height runs out first: with a ratio
  // of 1.6 in a place of 1000 by 500, 160cqh is 800, so it becomes 800 wide. The `cqh` unit needs
  // the size container around it.
  const ratio = frameRatio(document, videoSize)
  return (
    <div className="grid min-h-0 flex-1 place-items-center [container-type:size]">
      <div
        data-testid="editor-preview-frame"
        className="relative rounded-xl shadow-[0_1px_2px_#0000001f,0_18px_48px_-18px_#00000059] ring-1 ring-foreground/8"
        style={{ width: `min(100cqw, ${100 * ratio}cqh)` }}
      >
        <Preview key={openings} />
      </div>
    </div>
  )
}

function Preview() {
  const { session, transport, sound, filmExport } = useEditor()
  const { t } = useI18n()
  const document = useDocumentBesideCards()
  const videoUrl = useSession((state) => state.videoUrl)
  const played = useSession(playedTimelineOf)
  const showCursorOverride = useSession((state) => state.showCursorOverride)
  const areZoomsMuted = useSession((state) => state.areZoomsMuted)
  // `VideoPlayback` reports this through `onPreviewReadyChange`. Until it is true the cover stays
  // and the handles are left out.
  const isReady = useSession((state) => state.isPreviewReady)
  const volume = useStore(sound.store, (state) => state.recordingVolume)
  // Compared with the opening being filmed: an export of opening 2 suspends the preview while 2 is
  // shown, but not once 3 has been opened.
  const openings = useSession((state) => state.openings)
  // One that is opened meanwhile has no picture yet that could stand still.
  const isSuspended = useStore(filmExport.store, ({ stage, isPlaced, filmedOpening }) => isRunning(stage) && !isPlaced && filmedOpening === openings)
  // While a card is up, no zoom is passed as selected and the handles are gone, because the
  // picture they belong to is hidden.
  const isCardShown = useTransport((state) => state.card !== null)

  // Its file is closed and indexed in its place: what begins to play before that breaks off.
  const isCameraStored = useSession((state) => !state.arriving.includes('webcam'))
  // Null as long as the webcam is still arriving, even if the document already names its path; the
  // URL follows once it has left `arriving`.
  const webcamUrl = useMediaUrl(isCameraStored ? document.webcam.sourcePath : null)

  const { avatar } = document
  const avatarUrl = useMediaUrl(avatar.sourcePath)

  // The array is itself the dependency list below, so its length has to stay the same between
  // renders, as React demands. Telemetry is then derived again just when one of its entries
  // changes.
  const inputs = telemetryInputs(session.state)
  // eslint-disable-next-line react-hooks/exhaustive-deps -- the inputs are these values
  const telemetry = useMemo(() => telemetryOf(inputs), inputs)
  // Kept between renders, so that a change of volume, say, doesn't build a new scene for the
  // player. This counts on `telemetry` keeping its identity, which the memo above provides.
  const scene = useMemo(
    () => editedScene(document, { showCursorOverride, areZoomsMuted }, telemetry),
    [document, showCursorOverride, areZoomsMuted, telemetry],
  )

  // A played timeline of length 0 has no end to stop at, so `playbackEndSourceMs` is null then.
  // Picking a zoom goes through `session.select`, moving its focus through `session.commit`.
  return (
    <>
      <VideoPlayback
        ref={transport.attach}
        videoPath={videoUrl ?? ''}
        project={scene}
        aspectRatio={document.aspectRatio}
        speedRegions={played.speedRegions}
        playbackEndSourceMs={played.endMs > 0 ? played.sourceEndMs : null}
        volume={volume}
        suspendRendering={isSuspended}
        webcamVideoPath={webcamUrl}
        avatar={avatar.enabled ? { videoPath: avatarUrl, previewUrl: avatar.previewUrl } : null}
        // Under a card nobody sees where a press would move it.
        selectedZoomId={isCardShown ? null : selectedId(document, 'zoom')}
        selectedAnnotationId={selectedId(document, 'annotation')}
        onSelectZoom={(id) => session.select((current) => selectZoom(current, id))}
        onZoomFocusChange={(id, focus) => session.commit((current) => setZoomFocus(current, id, focus))}
        onDurationChange={(seconds) => session.setDuration(seconds)}
        onPreviewReadyChange={(isPreviewReady) => session.setPreviewReady(isPreviewReady, transport.preview?.video)}
        onTimeUpdate={transport.report}
        onWebcamFilm={(webcamFilm) => transport.store.setState({ webcamFilm })}
        onPlayStateChange={transport.reportPlaying}
        onError={(message) => {
          // Without a renderer the recording still plays, and the preview says so itself.
          const video = transport.preview?.video
          // Stored as a load error just when the video element itself failed or has nothing but
          // sound; other messages are dropped here.
          if (video && (video.error || hasOnlySound(video))) session.store.setState({ loadError: message })
        }}
      >
        <CardAtPlayhead />
        <div
          aria-hidden
          data-ready={isReady}
          className="pointer-events-none absolute inset-0 z-10 grid place-items-center bg-muted transition-opacity duration-300 data-[ready=true]:opacity-0"
        >
          {/* Turning unseen, it would keep the page drawing. */}
          {!isReady && <LoadingRing />}
        </div>
        {isSuspended && (
          <p className="pointer-events-none absolute inset-x-0 bottom-4 z-10 mx-auto w-fit rounded-full bg-popover/90 px-3 py-1.5 text-xs text-popover-foreground shadow-md">
            {t('editor.exportStatus.previewPaused')}
          </p>
        )}
      </VideoPlayback>
      {/* Outside the picture's box, which would cut off the handles at its border. */}
      {isReady && !isSuspended && !isCardShown && transport.preview?.picture && (
        <>
          {avatar.enabled && (avatarUrl || avatar.previewUrl) && <AvatarHandle avatar={avatar} regions={scene.avatarRegions} />}
          <AnnotationBoxes annotations={scene.annotationRegions} preview={transport.preview} />
        </>
      )}
    </>
  )
}
