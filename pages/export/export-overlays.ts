/*
 * Keeps one Pixi view for each film and still that lies over the camera's picture and brings them
 * up to date frame by frame. Films are registered beforehand and live as long as the overlays,
 * while stills are made when a layer first asks for them and dropped when a frame lacks them.
 * show() gives each view its place in the scene as zIndex, and only() relies on those numbers to
 * paint a part of the stack, so it has to come after show() has settled.
 */
import { CanvasSource, Container, Sprite, Texture } from 'pixi.js'
import { shownSize, StillCanvas } from '../render/overlays/still-painter'
import type { StartedRenderer } from '../render/graphics-card/renderer-start'
import { ShadowPainter } from '../render/graphics-card/shadow-painter'
import { VideoPicture } from '../render/graphics-card/video-picture'
import { STRETCHED_SHADOW } from '../render/paint/shadow-image'
import type { FilmSizes } from '../render/scene/bubbles'
import { isOverlay, type FilmId, type FilmLayer, type StillLayer } from '../render/scene/layers'
import type { SceneFrame } from '../render/scene/scene'
import type { Film } from './film'

/** What lies over the camera's picture, in the scene's order. */
export class ExportOverlays {
  readonly view = new Container({ label: 'overlays', sortableChildren: true })
  private readonly started: StartedRenderer
  private readonly films = new Map<FilmId, FilmView>()
  private readonly stills = new Map<string, StillView>()

  constructor(started: StartedRenderer) {
    this.started = started
  }

  /** The film is destroyed with the overlays. */
  addFilm(id: FilmId, film: Film): void {
    const shown = new FilmView(film, this.started)
    this.films.set(id, shown)
    this.view.addChild(shown.view)
  }

  get filmSizes(): FilmSizes {
    return Object.fromEntries([...this.films].map(([id, { film }]) => [id, film.size]))
  }

  async show({ layers, lengthFactor }: SceneFrame): Promise<void> {
    const shown = new Set<FilmView | StillView>()
    await Promise.all(
      layers.filter(isOverlay).map((layer, index) => {
        // Made of what lies beneath it, once that is painted.
        if (layer.kind === 'blur') return undefined
        // A blur layer has no view but still uses up its index, so the numbers match the scene's
        // order: film, blur, still become 0 and 2. A film must have been added before its layer is
        // shown, as the lookup is not checked.
        const view = layer.kind === 'film' ? this.films.get(layer.id)! : this.stillOf(layer)
        shown.add(view)
        view.view.zIndex = index
        // The line above has already paired view and layer, which the compiler cannot follow
        // through the union, hence the cast.
        return view.show(layer as never, lengthFactor)
      }),
    )
    // Films are only hidden, since a later frame may need them and nothing here could make them
    // again. Stills are destroyed, because stillOf can build a new one.
    for (const film of this.films.values()) if (!shown.has(film)) film.view.visible = false
    for (const [id, still] of this.stills) {
      if (shown.has(still)) continue
      still.destroy()
      // Without this, stillOf would hand out the destroyed view when the same id comes back.
      this.stills.delete(id)
    }
  }

  /** Paints with only these of the overlays, given by their places in the scene's order. */
  only({ from, to }: { from: number; to: number }, paint: () => void): void {
    const { children } = this.view
    // The range includes from and excludes to: 1 to 3 paints places 1 and 2. It uses renderable
    // because visible already carries the decision of show(), such as a film without a picture.
    // paint must do its work synchronously, as everything is switched on again right after it.
    for (const view of children) view.renderable = view.zIndex >= from && view.zIndex < to
    paint()
    for (const view of children) view.renderable = true
  }

  private stillOf({ id }: StillLayer): StillView {
    let still = this.stills.get(id)
    if (!still) {
      still = new StillView()
      this.stills.set(id, still)
      this.view.addChild(still.view)
    }
    return still
  }

  destroy(): void {
    for (const view of [...this.films.values(), ...this.stills.values()]) view.destroy()
    this.view.destroy()
  }
}

/** A film in its bubble, in step with the recording. */
class FilmView {
  readonly view = new Container()
  readonly film: Film
  private readonly picture: VideoPicture
  private readonly shadow = new ShadowPainter()
  private readonly shadowBox = new Container()
  private shadowSize = 0

  constructor(film: Film, started: StartedRenderer) {
    this.film = film
    this.picture = new VideoPicture(started)
    this.shadowBox.addChild(this.shadow.view)
    this.view.addChild(this.shadowBox, this.picture.view)
  }

  async show(layer: FilmLayer): Promise<void> {
    const picture = await this.film.pictureAt(layer.timeSec)
    this.view.visible = picture !== null
    if (!picture) return
    try {
      await this.picture.show(picture)
    } finally {
      picture.close()
    }
    // The overlays may have been destroyed during the waits above.
    if (!this.view.destroyed) this.paint(layer)
  }

  private paint(layer: FilmLayer): void {
    const { outline: { x, y, width, height, radius }, shadow, mirror } = layer
    const ratio = width / this.shadowSize
    // The shadow is repainted only when the bubble's width has moved too far from the painted one;
    // until then it is stretched. At first shadowSize is 0 and the ratio Infinity, or NaN for a
    // width of 0. The negated test catches both.
    if (!(ratio < STRETCHED_SHADOW && ratio > 1 / STRETCHED_SHADOW)) {
      this.shadowSize = width
      this.shadow.paint(shadow.alpha > 0 && !this.film.isSeeThrough ? { outline: { x: 0, y: 0, width, height, radius }, shadows: [shadow] } : null)
    }
    this.shadowBox.position.set(x, y)
    // Gives 1 right after painting. A shadow painted for 200 and shown at 220 is scaled by 1.1.
    this.shadowBox.scale.set(width / this.shadowSize)

    this.picture.paint(layer, 1)
    // Flipping happens around x = 0, so the picture has to be moved back. With x = 100 and width =
    // 200, the span 100 to 300 becomes -300 to -100, and adding 2 * 100 + 200 = 400 returns it to
    // 100 to 300.
    this.picture.view.scale.x = mirror ? -1 : 1
    this.picture.view.position.x = mirror ? 2 * x + width : 0
  }

  destroy(): void {
    this.film.destroy()
    this.picture.destroy()
    this.shadow.destroy()
    this.view.destroy()
  }
}

/** A painted canvas as a sprite. */
class StillView {
  readonly view = new Sprite()
  private readonly canvas = new StillCanvas(new OffscreenCanvas(1, 1))

  async show(layer: StillLayer, lengthFactor: number): Promise<void> {
    const isNew = await this.canvas.show(layer, lengthFactor)
    if (this.view.destroyed) return
    // Only a newly painted canvas needs a new texture; place, size and opacity are set on every
    // call.
    if (isNew) {
      this.letGo()
      this.view.texture = new Texture({ source: new CanvasSource({ resource: this.canvas.canvas }) })
    }
    const { width, height } = shownSize(layer, lengthFactor)
    this.view.position.set(layer.place.x, layer.place.y)
    this.view.setSize(width, height)
    this.view.alpha = layer.opacity ?? 1
  }

  private letGo(): void {
    // A new sprite holds Pixi's shared empty texture, which is not this view's to destroy. The
    // argument true destroys the canvas source along with the texture.
    if (this.view.texture !== Texture.EMPTY) this.view.texture.destroy(true)
  }

  destroy(): void {
    this.letGo()
    this.view.destroy()
  }
}
