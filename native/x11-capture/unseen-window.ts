import type { XDisplay } from '../../desktop/x11/x-display'

export interface UnseenWindowOptions {
  /** On the screen, where the grabber wants its windows to lie wholly. */
  x: number
  y: number
  width: number
  height: number
  depth: number
  visual: number
  /** What its cleared parts show; black without it. */
  background?: 'of the screen'
}

const INPUT_OUTPUT = 1
const PARENT_RELATIVE = 1
const BLACK = 0

/**
 * A window to draw into and to film that nobody sees: an outer window without any outline hides it, and the server keeps
 * its content for us alone.
 */
export async function openUnseenWindow(display: XDisplay, options: UnseenWindowOptions): Promise<number> {
  const { client, root } = display
  const [composite, shape] = await Promise.all([display.extension('composite'), display.extension('shape')])
  if (!composite || !shape) throw new Error('The display cannot keep a window off the screen')
  const { x, y, width, height, depth, visual, background } = options
  const [outer, inner, colours] = [client.AllocID(), client.AllocID(), client.AllocID()]
  client.CreateColormap(colours, root, visual, 0)
  const look = {
    colormap: colours, borderPixel: BLACK, overrideRedirect: 1,
    ...(background ? { backgroundPixmap: PARENT_RELATIVE } : { backgroundPixel: BLACK }),
  }
  client.CreateWindow(outer, root, x, y, 1, 1, 0, depth, INPUT_OUTPUT, visual, look)
  shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, outer, 0, 0, [])
  shape.Rectangles(shape.Op.Set, shape.Kind.Input, outer, 0, 0, [])
  client.CreateWindow(inner, outer, 0, 0, width, height, 0, depth, INPUT_OUTPUT, visual, look)
  composite.RedirectWindow(inner, composite.Redirect.Manual)
  client.MapWindow(inner)
  client.MapWindow(outer)
  return inner
}
