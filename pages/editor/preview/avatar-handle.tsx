/*
 * Puts an invisible, draggable area over the avatar bubble, with round buttons to remove it or
 * mute its voice. The bubble's rectangle is computed on a canvas of reference size and laid out in
 * percent, so it fits the preview at whatever size that is shown. A press stores where it began
 * and the avatar as it was; each move works out new values from that start and hands them to
 * `session.placeAvatar`; release or cancel forgets the press. The avatar then comes back through
 * the props and moves the handle along.
 */
import { SpeakerHighIcon, SpeakerSlashIcon, XIcon, type Icon } from '@phosphor-icons/react'
import { useRef, type PointerEvent } from 'react'
import { removeAvatar } from '../../model/avatar-edits'
import type { AvatarOverlay } from '../../model/bubble'
import { sourceToPlayedMs } from '../../model/played-timeline'
import type { Span } from '../../model/region'
import type { PlayedMs } from '../../model/time'
import { clampRange, clampUnit } from '../../model/values'
import { avatarSpotlightStrength } from '../../render/scene/bubbles'
import { lengthFactor } from '../../render/scene/layout'
import { computeAvatarOverlayRect } from '../../render/scene/overlay-geometry'
import { classes } from '../../shell/ui/classes'
import { Tip } from '../../shell/ui/tip'
import { useEditor, useSession, useTransport } from '../editor'
import { frameRatio } from '../scene/edited-scene'

/** Lies over the avatar to move it with; with Shift held, its picture moves within the bubble. */
export function AvatarHandle({ avatar, regions }: { avatar: AvatarOverlay; regions: readonly Span<PlayedMs>[] }) {
  const { session } = useEditor()
  const ratio = useSession(({ document, videoSize }) => frameRatio(document, videoSize))
  // The regions are in played time while the playhead is in source time, hence the conversion.
  // With any spotlight strength the bubble has left the rectangle computed below, so the handle
  // would lie in the wrong place.
  const isGrown = useTransport(({ sourceMs }) => avatarSpotlightStrength(regions, sourceToPlayedMs(sourceMs, session.played)) > 0)
  // The press in progress, null between presses. A ref suffices, since nothing drawn depends on
  // it.
  const held = useRef<{ x: number; y: number; avatar: AvatarOverlay; isFraming: boolean } | null>(null)

  // Bubbles are placed on the reference canvas.
  const factor = lengthFactor({ width: ratio, height: 1 })
  // Both sides are divided by the same factor, so the proportions stay: a ratio of 1.6 with a
  // factor of 0.001 would give 1600 by 1000.
  const frame = { width: ratio / factor, height: 1 / factor }
  const rect = computeAvatarOverlayRect({ containerWidth: frame.width, containerHeight: frame.height, settings: avatar })
  // This return has to stay below the hooks, which React needs to run in the same order on each
  // render.
  if (!rect || isGrown) return null
  // The way a bubble can go between its margins: a frame 1600 wide, a bubble of 200 and margins of
  // 50 leave 1300. At least 1, because positions are divided by it and a bubble may fill its
  // frame.
  const travel = (length: number) => Math.max(1, length - rect.width - 2 * avatar.margin)

  // Positions are worked out from where the bubble lies now instead of being taken from the
  // settings, so a drag that starts from a preset doesn't jump. With a travel of 1300 and a margin
  // of 50, an x of 700 is position 0.5.
  const begin = (event: PointerEvent) => {
    if (event.button !== 0) return
    // Captured, the pointer keeps sending its moves here when it runs ahead of the bubble.
    event.currentTarget.setPointerCapture(event.pointerId)
    const positionX = (rect.x - avatar.margin) / travel(frame.width)
    const positionY = (rect.y - avatar.margin) / travel(frame.height)
    // Shift is read once, at the press; letting go of it midway doesn't turn framing into moving.
    held.current = { x: event.clientX, y: event.clientY, avatar: { ...avatar, positionX, positionY }, isFraming: event.shiftKey }
  }
  const move = ({ clientX, clientY, currentTarget }: PointerEvent) => {
    if (!held.current) return
    const { x, y, avatar: start, isFraming } = held.current
    const shown = currentTarget.getBoundingClientRect()
    // The way since the press as a share of the bubble's size on screen, which makes it
    // independent of how large the preview is shown.
    const by = { x: (clientX - x) / shown.width, y: (clientY - y) / shown.height }
    if (isFraming) {
      // Framing runs from 0 to 100 and against the hand: a drag to the right by a quarter of the
      // bubble takes 50 to 25.
      const shifted = (from: number, share: number) => clampRange(from - share * 100, 0, 100)
      return session.placeAvatar({ framingX: shifted(start.framingX, by.x), framingY: shifted(start.framingY, by.y) })
    }
    // The share becomes reference lengths and then a share of the travel: half a bubble of 200 is
    // 100 of 1300, so position 0.5 becomes about 0.577. Clamping keeps the bubble between its
    // margins.
    session.placeAvatar({
      positionPreset: 'custom',
      positionX: clampUnit(start.positionX + (by.x * rect.width) / travel(frame.width)),
      positionY: clampUnit(start.positionY + (by.y * rect.height) / travel(frame.height)),
    })
  }
  const end = () => {
    held.current = null
  }

  const part = (length: number, whole: number) => `${(100 * length) / whole}%`
  return (
    <div className="pointer-events-none absolute inset-0">
      <div
        data-testid="avatar-handle"
        className="group pointer-events-auto absolute cursor-grab touch-none active:cursor-grabbing"
        style={{ left: part(rect.x, frame.width), top: part(rect.y, frame.height), width: part(rect.width, frame.width), height: part(rect.height, frame.height) }}
        onPointerDown={begin}
        onPointerMove={move}
        onPointerUp={end}
        onPointerCancel={end}
      >
        <RoundButton label="Remove avatar" tip="Remove avatar from the video" icon={XIcon} className="left-1.5" onClick={() => session.commit(removeAvatar)} />
        {avatar.sourcePath && (
          <RoundButton
            label={avatar.muted ? 'Unmute avatar voice' : 'Mute avatar voice'}
            tip={avatar.muted ? 'Avatar muted — click to hear its voice' : 'Avatar voice on — click to mute'}
            icon={avatar.muted ? SpeakerSlashIcon : SpeakerHighIcon}
            className="right-1.5"
            onClick={() => session.placeAvatar({ muted: !avatar.muted })}
          />
        )}
      </div>
    </div>
  )
}

interface RoundButtonProps {
  label: string
  tip: string
  icon: Icon
  /**
   * Has to say where the button stands horizontally, as the shared classes set just the distance
   * from the top.
   */
  className: string
  onClick: () => void
}

/**
 * A press that reached the surrounding handle would have its pointer captured there, so it is
 * stopped before it bubbles.
 */
const RoundButton = ({ label, tip, icon: Icon, className, onClick }: RoundButtonProps) => (
  <Tip text={tip}>
    <button
      type="button"
      aria-label={label}
      className={classes('absolute top-1.5 grid size-6 place-items-center rounded-full bg-black/60 text-white transition-colors hover:bg-black/85', className)}
      // No drag begins on it.
      onPointerDown={(event) => event.stopPropagation()}
      onClick={onClick}
    >
      <Icon size={13} weight="bold" />
    </button>
  </Tip>
)
