import { Container } from 'pixi.js'
import type { StartedRenderer } from '../render/paint/renderer-start'
import { ShadowPainter } from '../render/paint/shadow-painter'
import { VideoPicture } from '../render/paint/video-picture'
import type { FilmSizes } from '../render/scene/bubbles'
import { isOverlay, type FilmId, type FilmLayer } from '../render/scene/layers'
import type { SceneFrame } from '../render/scene/scene'
import type { Film } from './film'

/** While a bubble only follows the zoom, its shadow is stretched along instead of drawn anew. */
const STRETCHED_SHADOW = 1.25

/** What lies over the camera's picture, in the scene's order. */
export class ExportOverlays {
  readonly view = new Container({ label: 'overlays', sortableChildren: true })
  readonly #started: StartedRenderer
  readonly #films = new Map<FilmId, FilmView>()

  constructor(started: StartedRenderer) {
    this.#started = started
  }

  /** The film is destroyed with the overlays. */
  addFilm(id: FilmId, film: Film): void {
    const shown = new FilmView(film, this.#started)
    this.#films.set(id, shown)
    this.view.addChild(shown.view)
  }

  get filmSizes(): FilmSizes {
    return Object.fromEntries([...this.#films].map(([id, { film }]) => [id, film.size]))
  }

  async show({ layers }: SceneFrame): Promise<void> {
    const shown = new Set<FilmView>()
    await Promise.all(
      layers.filter(isOverlay).map((layer, index) => {
        const film = this.#films.get(layer.id)!
        shown.add(film)
        film.view.zIndex = index
        return film.show(layer)
      }),
    )
    for (const film of this.#films.values()) if (!shown.has(film)) film.view.visible = false
  }

  destroy(): void {
    for (const view of this.#films.values()) view.destroy()
    this.view.destroy()
  }
}

/** A film in its bubble, in step with the recording. */
class FilmView {
  readonly view = new Container()
  readonly film: Film
  readonly #picture: VideoPicture
  readonly #shadow = new ShadowPainter()
  readonly #shadowBox = new Container()
  #shadowSize = 0

  constructor(film: Film, started: StartedRenderer) {
    this.film = film
    this.#picture = new VideoPicture(started)
    this.#shadowBox.addChild(this.#shadow.view)
    this.view.addChild(this.#shadowBox, this.#picture.view)
  }

  async show(layer: FilmLayer): Promise<void> {
    const picture = await this.film.pictureAt(layer.timeSec)
    this.view.visible = picture !== null
    if (!picture) return
    try {
      await this.#picture.show(picture)
    } finally {
      picture.close()
    }
    if (!this.view.destroyed) this.#paint(layer)
  }

  #paint(layer: FilmLayer): void {
    const { outline: { x, y, width, height, radius }, shadow, mirror } = layer
    const ratio = width / this.#shadowSize
    if (!(ratio < STRETCHED_SHADOW && ratio > 1 / STRETCHED_SHADOW)) {
      this.#shadowSize = width
      this.#shadow.paint(shadow.alpha > 0 ? { outline: { x: 0, y: 0, width, height, radius }, shadows: [shadow] } : null)
    }
    this.#shadowBox.position.set(x, y)
    this.#shadowBox.scale.set(width / this.#shadowSize)

    this.#picture.paint(layer, 1)
    this.#picture.view.scale.x = mirror ? -1 : 1
    this.#picture.view.position.x = mirror ? 2 * x + width : 0
  }

  destroy(): void {
    this.film.destroy()
    this.#picture.destroy()
    this.#shadow.destroy()
    this.view.destroy()
  }
}
