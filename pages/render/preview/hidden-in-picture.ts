import { extentOf } from '../scene/convex-shape'
import { isOverlay, type OverlayLayer } from '../scene/layers'
import type { Rect } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'

function placeOf(layer: OverlayLayer): Rect {
  if (layer.kind === 'blur') return extentOf(layer.shape)
  if (layer.kind === 'still') return layer.place
  const { outline: { x, y, width, height }, shadow } = layer
  const room = shadow.offsetY + 2 * shadow.blur
  return { x: x - room, y: y - room, width: width + 2 * room, height: height + 2 * room }
}

const overlap = (one: Rect, other: Rect) =>
  one.x < other.x + other.width && other.x < one.x + one.width && one.y < other.y + other.height && other.y < one.y + one.height

/**
 * The blurred areas that hide nothing but the camera's picture. They are best drawn with it: elements of the page come a
 * moment after a picture that moves, and what they hide would show beside them.
 */
export function hiddenInPicture({ layers }: SceneFrame): ReadonlySet<string> {
  const hidden = new Set<string>()
  const onPage: Rect[] = []
  for (const layer of layers.filter(isOverlay)) {
    const place = placeOf(layer)
    if (layer.kind === 'blur' && !onPage.some((other) => overlap(place, other))) hidden.add(layer.id)
    else onPage.push(place)
  }
  return hidden
}
