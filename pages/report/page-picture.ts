import { getReporterBridge } from '../account/reporter-bridge'
import { reportLayers } from './layer-stack'

const nextFrame = () => new Promise<number>(requestAnimationFrame)

/** The window as the user sees it without the report's own layers. */
export async function pictureOfThePage(): Promise<string | null> {
  const hidden = [...document.querySelectorAll<HTMLElement>(reportLayers)].map((element) => ({ element, visibility: element.style.visibility }))
  for (const { element } of hidden) element.style.visibility = 'hidden'
  try {
    // The second begins after the first was painted.
    await nextFrame()
    await nextFrame()
    return await getReporterBridge()?.captureSelf() ?? null
  } catch {
    return null
  } finally {
    for (const { element, visibility } of hidden) element.style.visibility = visibility
  }
}
