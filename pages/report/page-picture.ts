import { getReporterBridge } from '../account/reporter-bridge'

const ownLayers = '[data-wrenlow-layer],.wl-inline-report-backdrop'

const nextFrame = () => new Promise<number>(requestAnimationFrame)

/** The window as the user sees it without the report's own layers. */
export async function pictureOfThePage(): Promise<string | null> {
  const hidden = [...document.querySelectorAll<HTMLElement>(ownLayers)].map((element) => ({ element, visibility: element.style.visibility }))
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
