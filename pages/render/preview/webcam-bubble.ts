/*
 * Each paint decides whether the bubble can be seen, passes the recording's time to the companion
 * media, and then writes the shape of three nested elements: root, clip and video. Styles are
 * written only when the look differs from the one written last, so a bubble that stays put costs
 * one comparison per paint.
 */
import { clampMediaTime } from '../../media/media-time'
import { cropRegionToSourceRect } from '../scene/crop'
import { roundedRectPathData } from '../scene/rounded-rect'
import type { WebcamLayer } from '../scene/scene'
import { CompanionMedia, webcamElementTime, webcamStep } from './companion-media'

/** Places the webcam's element over the picture as the scene says, and keeps it in time with the recording. */
export class WebcamBubble {
  private readonly video: HTMLVideoElement
  private readonly clip: HTMLElement
  private readonly companion: CompanionMedia
  private drawn = ''

  /** @param root casts the shadow, holds the element that cuts the corners, and in it the video */
  constructor(private readonly root: HTMLElement) {
    // The root must already hold a video. Its direct parent gets the clipping and the mirroring,
    // so a wrapper put between the two would take them instead.
    this.video = root.querySelector('video')!
    this.clip = this.video.parentElement!
    this.companion = new CompanionMedia(this.video, webcamStep)
  }

  rest(): void {
    this.companion.rest()
  }

  paint(layer: WebcamLayer | null, timeMs: number, speed: number, playing: boolean): void {
    const { videoWidth, videoHeight, duration } = this.video
    const shows = layer !== null && videoWidth > 0 && videoHeight > 0
    // Equal values mean that the attribute is wrong, so it is touched only when it has to change.
    if (this.root.hidden === shows) this.root.hidden = !shows
    if (layer) {
      // This comes before the return below, so that the element follows the recording even while
      // its picture size is still 0 and it stays hidden.
      const sourceTime = clampMediaTime(layer.sourceTimeSec, duration)
      this.companion.follow(timeMs / 1000, webcamElementTime(sourceTime, duration), speed, playing)
    }
    if (!shows) return

    const { outline, shadow, mirror, cropRegion } = layer
    // The video's own size is part of the key because the placing below is worked out from it.
    const look = JSON.stringify([outline, shadow, mirror, cropRegion, videoWidth, videoHeight])
    if (look === this.drawn) return
    this.drawn = look
    const { x, y, width: size, radius } = outline
    Object.assign(this.root.style, {
      left: `${x}px`,
      top: `${y}px`,
      width: `${size}px`,
      height: `${size}px`,
      borderRadius: `${Math.min(radius, size / 2)}px`,
      boxShadow: `0 ${shadow.offsetY}px ${2 * shadow.blur}px rgb(0 0 0 / ${shadow.alpha})`,
    })
    this.clip.style.clipPath = `path('${roundedRectPathData({ x: 0, y: 0, width: size, height: size, radius })}')`
    this.clip.style.transform = mirror ? 'scaleX(-1)' : ''

    // The shown part covers the bubble and lies in its middle.
    const { sx, sy, sw, sh } = cropRegionToSourceRect(cropRegion, videoWidth, videoHeight)
    // The shorter side of the shown part fills the bubble and the longer one is cut evenly. For a
    // part of 1280 by 720 at 0, 0 and a size of 180 the scale is 0.25: the video becomes 320 by
    // 180, with left at -70 and top at 0.
    const scale = size / Math.min(sw, sh)
    Object.assign(this.video.style, {
      width: `${videoWidth * scale}px`,
      height: `${videoHeight * scale}px`,
      left: `${(size - sw * scale) / 2 - sx * scale}px`,
      top: `${(size - sh * scale) / 2 - sy * scale}px`,
    })
  }
}
