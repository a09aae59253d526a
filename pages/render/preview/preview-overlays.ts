/*
 * Brings the page's elements in line with one scene frame after another. Film elements are handed
 * in from outside and only wrapped here, while canvases and blur boxes are made when a frame first
 * holds their layer and removed once a frame lacks it. A layer's position among the frame's
 * overlays becomes its z-index. Stills and blurs need a place before they can be painted.
 */
import { shownSize, StillCanvas } from '../overlays/still-painter'
import type { FilmSizes } from '../scene/bubbles'
import type { BlurLayer, FilmId, FilmLayer, StillLayer } from '../scene/layers'
import { filmIds, isOverlay } from '../scene/layers'
import type { Size } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'
import { BlurBox } from './blur-box'
import { FilmBubble } from './film-bubble'

/** Lays what the scene has over the camera's picture onto the page: films as elements, everything else as canvases. */
export class PreviewOverlays {
  private readonly films = new Map<FilmId, FilmBubble>()
  /**
   * `placedFor` is the layer object drawn last. It is compared by identity, so a changed still has
   * to arrive as a new object to be drawn again.
   */
  private readonly stills = new Map<string, { canvas: StillCanvas<HTMLCanvasElement>; placedFor: StillLayer | null }>()
  private readonly blurs = new Map<string, BlurBox>()
  private place: HTMLElement | null = null

  /** Where canvases and blurred boxes are put. */
  readonly takePlace = (element: HTMLElement | null): void => {
    this.place = element
    // Elements made for the earlier place are forgotten, so the next paint makes new ones here
    // instead of updating those.
    this.stills.clear()
    this.blurs.clear()
  }

  takeFilm(id: FilmId, root: HTMLElement | null): void {
    if (root) this.films.set(id, new FilmBubble(id, root))
    else this.films.delete(id)
  }

  get filmSizes(): FilmSizes {
    return Object.fromEntries(filmIds.map((id) => [id, this.films.get(id)?.size]))
  }

  film(id: FilmId): HTMLVideoElement | null {
    return this.films.get(id)?.video ?? null
  }

  rest(): void {
    for (const film of this.films.values()) film.rest()
  }

  paint(frame: SceneFrame, speed: number, playing: boolean): void {
    const films = new Map<FilmId, FilmLayer>()
    const shown = new Set<string>()
    // The index counts films, blurs and stills together: a blur, a film and a still in this order
    // get 0, 1 and 2.
    frame.layers.filter(isOverlay).forEach((layer, index) => {
      if (layer.kind === 'film') films.set(layer.id, layer)
      else shown.add(layer.id)
      const element =
        layer.kind === 'film' ? this.films.get(layer.id)?.root
        : layer.kind === 'blur' ? this.showBlur(layer, frame.canvas)
        : this.showStill(layer, frame.lengthFactor)
      if (element && element.style.zIndex !== String(index)) element.style.zIndex = String(index)
    })
    // A film that the frame lacks is painted with null rather than removed, because its element
    // came from outside.
    for (const [id, film] of this.films) film.paint(films.get(id) ?? null, frame.timeMs, speed, playing)
    for (const [id, { canvas: { canvas } }] of this.stills) {
      // A Map allows the entry at hand to be deleted during iteration.
      if (shown.has(id)) continue
      canvas.remove()
      this.stills.delete(id)
    }
    for (const [id, { root }] of this.blurs) {
      if (shown.has(id)) continue
      root.remove()
      this.blurs.delete(id)
    }
  }

  private showBlur(layer: BlurLayer, canvas: Size): HTMLElement | undefined {
    if (!this.place) return undefined
    let blur = this.blurs.get(layer.id)
    if (!blur) {
      blur = new BlurBox()
      this.blurs.set(layer.id, blur)
      this.place.append(blur.root)
    }
    blur.paint(layer, canvas)
    return blur.root
  }

  private showStill(layer: StillLayer, lengthFactor: number): HTMLElement | undefined {
    if (!this.place) return undefined
    let still = this.stills.get(layer.id)
    if (!still) {
      still = { canvas: new StillCanvas(document.createElement('canvas')), placedFor: null }
      still.canvas.canvas.className = 'absolute'
      this.stills.set(layer.id, still)
      this.place.append(still.canvas.canvas)
    }
    const { canvas } = still.canvas
    if (still.placedFor === layer) return canvas
    still.placedFor = layer
    // A length factor of 1.5 at two device pixels per CSS pixel gives 3. Drawing and `shownSize`
    // get the same value, so that the canvas and its box agree.
    const detail = lengthFactor * (window.devicePixelRatio || 1)
    void still.canvas.show(layer, detail)
    const { width, height } = shownSize(layer, detail)
    Object.assign(canvas.style, { left: `${layer.place.x}px`, top: `${layer.place.y}px`, width: `${width}px`, height: `${height}px`, opacity: layer.opacity ?? 1 })
    return canvas
  }
}
