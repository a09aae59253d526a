import type { FilmSizes } from '../scene/bubbles'
import type { FilmId, FilmLayer } from '../scene/layers'
import { filmIds, isOverlay } from '../scene/layers'
import type { SceneFrame } from '../scene/scene'
import { FilmBubble } from './film-bubble'

/** Lays what the scene has over the camera's picture onto the page. */
export class PreviewOverlays {
  readonly #films = new Map<FilmId, FilmBubble>()

  takeFilm(id: FilmId, root: HTMLElement | null): void {
    if (root) this.#films.set(id, new FilmBubble(root))
    else this.#films.delete(id)
  }

  get filmSizes(): FilmSizes {
    return Object.fromEntries(filmIds.map((id) => [id, this.#films.get(id)?.size]))
  }

  film(id: FilmId): HTMLVideoElement | null {
    return this.#films.get(id)?.video ?? null
  }

  rest(): void {
    for (const film of this.#films.values()) film.rest()
  }

  paint(frame: SceneFrame, speed: number, playing: boolean): void {
    const films = new Map<FilmId, FilmLayer>()
    frame.layers.filter(isOverlay).forEach((layer, index) => {
      films.set(layer.id, layer)
      const root = this.#films.get(layer.id)?.root
      if (root && root.style.zIndex !== String(index)) root.style.zIndex = String(index)
    })
    for (const [id, film] of this.#films) film.paint(films.get(id) ?? null, frame.timeMs, speed, playing)
  }
}
