import type { FilmSize } from '../scene/bubbles'
import type { FilmLayer } from '../scene/layers'
import { roundedRectPathData } from '../scene/rounded-rect'
import { CompanionMedia, webcamElementTime, webcamStep } from './companion-media'

/** Shows a second film over the picture as the scene says, and keeps it in time with the recording. */
export class FilmBubble {
  readonly video: HTMLVideoElement
  private readonly clip: HTMLElement
  private readonly companion: CompanionMedia
  private drawn = ''

  /** @param root casts the shadow, holds the element that cuts the corners, and in it the video */
  constructor(readonly root: HTMLElement) {
    this.video = root.querySelector('video')!
    this.clip = this.video.parentElement!
    this.companion = new CompanionMedia(this.video, webcamStep)
  }

  /** Null until the film has opened. */
  get size(): FilmSize | null {
    const { videoWidth: width, videoHeight: height, duration: durationSec } = this.video
    return width > 0 && height > 0 ? { width, height, durationSec } : null
  }

  rest(): void {
    this.companion.rest()
  }

  paint(layer: FilmLayer | null, timeMs: number, speed: number, playing: boolean): void {
    if (this.root.hidden !== !layer) this.root.hidden = !layer
    if (!layer) return this.rest()
    this.companion.follow(timeMs / 1000, webcamElementTime(layer.timeSec, this.video.duration), speed, playing)

    const { outline, picture, shadow, mirror } = layer
    const look = JSON.stringify([outline, picture, shadow, mirror])
    if (look === this.drawn) return
    this.drawn = look
    const { x, y, width, height, radius } = outline
    Object.assign(this.root.style, {
      left: `${x}px`,
      top: `${y}px`,
      width: `${width}px`,
      height: `${height}px`,
      borderRadius: `${Math.min(radius, width / 2)}px`,
      boxShadow: `0 ${shadow.offsetY}px ${2 * shadow.blur}px rgb(0 0 0 / ${shadow.alpha})`,
    })
    this.clip.style.clipPath = `path('${roundedRectPathData({ x: 0, y: 0, width, height, radius })}')`
    this.clip.style.transform = mirror ? 'scaleX(-1)' : ''
    Object.assign(this.video.style, {
      width: `${picture.width}px`,
      height: `${picture.height}px`,
      left: `${picture.x - x}px`,
      top: `${picture.y - y}px`,
    })
  }
}
