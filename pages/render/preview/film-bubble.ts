import { drawShadow, STRETCHED_SHADOW } from '../paint/shadow-image'
import type { FilmSize } from '../scene/bubbles'
import type { FilmId, FilmLayer } from '../scene/layers'
import type { Rect } from '../scene/layout'
import { roundedRectPathData } from '../../model/rounded-rect'
import { avatarStep, CompanionMedia, webcamElementTime, webcamStep } from './companion-media'

/** Shows a second film over the picture as the scene says, and keeps it in time with the recording. */
export class FilmBubble {
  /** An avatar may have a picture only. */
  readonly video: HTMLVideoElement | null
  private readonly image: HTMLImageElement | null
  private readonly clip: HTMLElement
  private readonly companion: CompanionMedia | null
  /** As a picture: without a graphics card the page engine draws a wide `box-shadow` in tiles that do not fit together. */
  private readonly shadow = document.createElement('canvas')
  private castFor: { look: string; width: number; place: Rect } | null = null
  private drawn = ''
  /** Null until the film has a picture. */
  private isSeeThrough: boolean | null = null

  /** @param root holds the element that cuts the corners, and in it the video, over its picture if it has one */
  constructor(id: FilmId, readonly root: HTMLElement) {
    this.video = root.querySelector('video')
    this.image = root.querySelector('img')
    this.clip = root.firstElementChild as HTMLElement
    Object.assign(this.shadow.style, { position: 'absolute', pointerEvents: 'none' })
    root.prepend(this.shadow)
    this.companion = this.video && new CompanionMedia(this.video, id === 'avatar' ? avatarStep : webcamStep)
  }

  /** Null until the film has opened. */
  get size(): FilmSize | null {
    const { videoWidth = 0, videoHeight = 0, duration: durationSec } = this.video ?? {}
    if (videoWidth > 0 && videoHeight > 0) return { width: videoWidth, height: videoHeight, durationSec }
    const { naturalWidth = 0, naturalHeight = 0 } = this.image ?? {}
    return naturalWidth > 0 && naturalHeight > 0 ? { width: naturalWidth, height: naturalHeight } : null
  }

  rest(): void {
    this.companion?.rest()
  }

  paint(layer: FilmLayer | null, timeMs: number, speed: number, playing: boolean): void {
    if (this.root.hidden !== !layer) this.root.hidden = !layer
    if (!layer) return this.rest()
    // Following its time, a film has no picture for a moment.
    this.isSeeThrough ??= this.video && this.video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA ? letsThrough(this.video) : null
    // Until its own time has come a film stands still: running ahead, it would stay ahead of the words.
    const plays = playing && layer.timeSec > 0
    // The avatar goes by the edited video, whose clips may run at any speed.
    if (layer.id === 'avatar') this.companion?.follow(layer.timeSec, layer.timeSec, 1, plays)
    else this.companion?.follow(timeMs / 1000, webcamElementTime(layer.timeSec, this.video!.duration), speed, plays)

    // It only stands in for the film, which may be seen through.
    if (this.image) this.image.hidden = Boolean(this.video?.videoWidth)

    const { outline, picture, shadow, mirror } = layer
    const look = JSON.stringify([outline, picture, shadow, mirror, this.isSeeThrough])
    if (look === this.drawn) return
    this.drawn = look
    const { x, y, width, height, radius } = outline
    Object.assign(this.root.style, {
      left: `${x}px`,
      top: `${y}px`,
      width: `${width}px`,
      height: `${height}px`,
    })
    this.castShadow(layer)
    this.clip.style.clipPath = `path('${roundedRectPathData({ x: 0, y: 0, width, height, radius })}')`
    this.clip.style.transform = mirror ? 'scaleX(-1)' : ''
    for (const element of [this.image, this.video]) {
      if (element) Object.assign(element.style, { width: `${picture.width}px`, height: `${picture.height}px`, left: `${picture.x - x}px`, top: `${picture.y - y}px` })
    }
  }

  /** Following the zoom, a shadow is only stretched along. */
  private castShadow({ outline, shadow }: FilmLayer): void {
    const { width, height, radius } = outline
    this.shadow.hidden = Boolean(this.isSeeThrough) || shadow.alpha === 0
    if (this.shadow.hidden) return
    const look = [height, radius, shadow.offsetY, shadow.blur].map((length) => (length / width).toFixed(3)).join() + shadow.alpha
    const stretch = this.castFor?.look === look ? width / this.castFor.width : Infinity
    if (stretch > STRETCHED_SHADOW || stretch < 1 / STRETCHED_SHADOW) {
      const { image, place } = drawShadow({ outline: { ...outline, x: 0, y: 0 }, shadows: [shadow] })
      this.shadow.width = image.width
      this.shadow.height = image.height
      this.shadow.getContext('2d')!.putImageData(image, 0, 0)
      this.castFor = { look, width, place }
    }
    const { place, width: drawnWidth } = this.castFor!
    const sides = { left: place.x, top: place.y, width: place.width, height: place.height }
    for (const [side, length] of Object.entries(sides)) this.shadow.style.setProperty(side, `${(length * width) / drawnWidth}px`)
  }
}

/** A person who was cut out has nothing behind them, and casts no box's shadow. */
export function letsThrough(video: HTMLVideoElement): boolean {
  const side = 16
  const context = new OffscreenCanvas(side, side).getContext('2d')!
  context.drawImage(video, 0, 0, side, side)
  return context.getImageData(0, 0, side, side).data.some((value, at) => at % 4 === 3 && value < 250)
}
