// Small pictures of windows and screens. The X server scales them, so that only a few pixels travel.

import type { Rectangle, Size } from '../../../desktop/desktop'
import type { Extension, XDisplay } from '../../../desktop/x11/x-display'
import { pngDataUrl } from '../../../desktop/x11/system/png'

const INCLUDE_INFERIORS = 1
const WHOLE_PIXELS = 2
const ALL_PLANES = 0xffffffff

/**
 * What to scale: the area is in the drawable's own coordinates and need not start at its corner.
 */
interface Source { drawable: number; format: number; area: Rectangle }

/** Also of a window that others cover. The display's connection must be one that closes soon: it keeps the window's content. */
export async function windowThumbnail(display: XDisplay, window: number, largest: Size): Promise<string | null> {
  const [composite, render] = await Promise.all([display.extension('composite'), display.extension('render')])
  if (!composite || !render) return null
  const [{ visual, mapState }, { borderWidth }, visible] = await Promise.all([
    display.ask<{ visual: number; mapState: number }>('GetWindowAttributes', window), display.geometry(window), display.visibleArea(window),
  ])
  // 2 means viewable; a window that is not has no pixmap to name.
  if (mapState !== 2) return null
  // Must precede the naming: only a redirected window has a pixmap of its own, which is also why
  // covered parts are in it.
  composite.RedirectWindow(window, composite.Redirect.Automatic)
  const pixmap = display.client.AllocID()
  composite.NameWindowPixmap(window, pixmap)
  // Rejects when the window has just been hidden.
  await display.geometry(pixmap)
  // The pixmap includes the window's border, while the visible area is measured from inside it.
  const area = { ...visible, x: visible.x + borderWidth, y: visible.y + borderWidth }
  return thumbnail(display, render, { drawable: pixmap, format: render.findVisualFormat(visual), area }, largest)
}

/**
 * Reads the root window directly, so it shows what is on the screen at that moment, with windows
 * covering each other.
 */
export async function screenThumbnail(display: XDisplay, area: Rectangle, largest: Size): Promise<string | null> {
  const render = await display.extension('render')
  if (!render) return null
  const { visual } = await display.ask<{ visual: number }>('GetWindowAttributes', display.root)
  return thumbnail(display, render, { drawable: display.root, format: render.findVisualFormat(visual), area }, largest)
}

async function thumbnail(display: XDisplay, render: Extension, source: Source, largest: Size): Promise<string | null> {
  // Written as a negation so that NaN is refused too.
  if (!(largest.width >= 1 && largest.height >= 1)) return null
  const { client } = display
  // The 1 keeps small sources from being enlarged; the smaller ratio keeps the proportions within
  // both limits.
  const scale = Math.min(1, largest.width / source.area.width, largest.height / source.area.height)
  // At least one pixel each way, since a very long, thin window could round to 0 and X refuses
  // empty pixmaps.
  const size = {
    width: Math.max(1, Math.round(source.area.width * scale)),
    height: Math.max(1, Math.round(source.area.height * scale)),
  }
  let { drawable, format, area } = source
  const made: number[] = []
  // Halving a few times keeps text readable; scaling in one step would skip most pixels.
  for (let done = false; !done;) {
    const halved = { width: Math.ceil(area.width / 2), height: Math.ceil(area.height / 2) }
    // Once another halving would reach or pass the target, the step goes straight to it. From 1920
    // × 1080 to 320 × 180 the steps are 960 × 540, 480 × 270, 320 × 180. A source that needs no
    // scaling still gets one pass, which cuts out its area.
    done = halved.width <= size.width || halved.height <= size.height
    const next = done ? size : halved
    const [pixmap, from, to] = [client.AllocID(), client.AllocID(), client.AllocID()]
    client.CreatePixmap(pixmap, display.root, 24, next.width, next.height)
    // Without this mode the contents of child windows would be left out, which for the root means
    // the windows on it.
    render.CreatePicture(from, drawable, format, { subwindowMode: INCLUDE_INFERIORS })
    render.CreatePicture(to, pixmap, render.rgb24)
    // The matrix leads from target to source pixels: halving gives a factor of 2, and the offset
    // picks the area. After the first pass the offset is 0.
    render.SetPictureTransform(from, [
      area.width / next.width, 0, area.x, 0, area.height / next.height, area.y, 0, 0, 1])
    render.SetPictureFilter(from, 'bilinear', [])
    render.Composite(render.PictOp.Src, from, 0, to, 0, 0, 0, 0, 0, 0, next.width, next.height)
    render.FreePicture(from)
    render.FreePicture(to)
    made.push(pixmap)
    ;({ drawable, format, area } = { drawable: pixmap, format: render.rgb24, area: { x: 0, y: 0, ...next } })
  }
  const image = await display.ask<{ data: Buffer }>(
    'GetImage', WHOLE_PIXELS, drawable, 0, 0, size.width, size.height, ALL_PLANES)
  // Freed only after the image has arrived. The list holds just the pixmaps made here, not the
  // drawable passed in.
  for (const pixmap of made) client.FreePixmap(pixmap)
  return pngDataUrl(image.data, size.width, size.height, false)
}
