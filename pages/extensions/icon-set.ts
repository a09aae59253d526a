import type { IconWeight } from '@phosphor-icons/react'
import { Children, isValidElement, type ReactElement, type ReactNode } from 'react'
import { isRecord } from '../model/values'

type IconSet = typeof import('@phosphor-icons/react/ssr')

/** The square in which the icons are drawn. */
const iconSize = 256

let iconSet: IconSet | null = null
/** Whether something was drawn without its icons, since these were not there yet. */
let isMissed = false
const whenMissedIconsCome = new Set<() => void>()
const paths = new Map<string, Path2D | null>()

/**
 * All icons by their names: five megabytes, which the page loads only when one is asked for. They come by this entry of the
 * package because the bundle of every window has the other.
 */
export async function loadIconSet(): Promise<IconSet> {
  iconSet ??= await import('@phosphor-icons/react/ssr')
  return iconSet
}

/** For who can draw once more what lacked its icons. */
export const onMissedIcons = (listener: () => void) => void whenMissedIconsCome.add(listener)

/** For who can't: settles when no icon that has been asked for is missing. */
export const missedIcons = async () => void (isMissed && (await loadIconSet()))

function fetchMissed(): void {
  if (isMissed) return
  isMissed = true
  loadIconSet().then(() => whenMissedIconsCome.forEach((listener) => listener()), () => (isMissed = false))
}

/** Draws an icon around a point; a name that is none draws nothing. Until the set is there it draws nothing, either, and has it loaded. */
export function drawIcon(
  context: CanvasRenderingContext2D, name: string, x: number, y: number, size: number, color: string, weight: IconWeight = 'regular',
): void {
  if (!iconSet) return fetchMissed()
  const key = `${name}:${weight}`
  if (!paths.has(key)) paths.set(key, iconPath(iconSet, name, weight))
  const path = paths.get(key)
  if (!path) return
  context.save()
  context.translate(x, y)
  context.scale(size / iconSize, size / iconSize)
  context.translate(-iconSize / 2, -iconSize / 2)
  context.fillStyle = color
  context.fill(path)
  context.restore()
}

function iconPath(icons: object, name: string, weight: string): Path2D | null {
  const named = new Map<string, unknown>(Object.entries(icons))
  const icon = [named.get(name), named.get(`${name}Icon`)].find(isIcon)
  const shapes = icon ? pathsIn(icon.render({}, null).props.weights.get(weight)) : []
  if (shapes.length === 0) return null
  const path = new Path2D()
  for (const shape of shapes) path.addPath(new Path2D(shape))
  return path
}

/** An icon's component draws a base that gets the shapes of every weight. */
interface Icon {
  render(props: object, ref: null): ReactElement<{ weights: Map<string, ReactNode> }>
}

const isIcon = (value: unknown): value is Icon => 
  isRecord(value) && typeof value.render === 'function' && String(value.displayName).endsWith('Icon')

/** The set draws with paths alone. */
function pathsIn(node: ReactNode): string[] {
  return Children.toArray(node).filter((child) => isValidElement<{ d?: string; children?: ReactNode }>(child))
    .flatMap(({ props }) => [...(props.d ? [props.d] : []), ...pathsIn(props.children)])
}
