// The pages' content policy allows no code made from text, which the scene library otherwise builds its shaders' set-up with.
import 'pixi.js/unsafe-eval'
import type { Renderer } from 'pixi.js'
import { Container, Graphics, RendererType, WebGLRenderer, WebGPURenderer } from 'pixi.js'
import { isSoftwareContext, isSoftwareName } from './graphics-card'

export type RenderBackend = 'webgl' | 'webgpu'

export interface StartedRenderer {
  renderer: Renderer<HTMLCanvasElement>
  backend: RenderBackend
  /** Drawn by the processor: filters and large textures cost many times what a graphics card takes. */
  isSoftware: boolean
}

export interface RendererStartOptions {
  width: number
  height: number
  resolution?: number
  canvas?: HTMLCanvasElement
}

const startLimitMs = 8000

/**
 * Starts the first of the given back ends that truly paints. All of them failing gives one error that begins with
 * `failure` and names every attempt.
 */
export async function startRenderer(
  order: readonly RenderBackend[],
  options: RendererStartOptions,
  failure: string,
): Promise<StartedRenderer> {
  const attempts: string[] = []
  for (const backend of order) {
    if (backend === 'webgpu' && !('gpu' in navigator && navigator.gpu)) {
      attempts.push('webgpu: WebGPU runtime is unavailable in this browser.')
      continue
    }
    if (backend === 'webgl' && attempts.length > 0) await webglIsBack()
    const started = performance.now()
    const renderer = backend === 'webgl' ? new WebGLRenderer<HTMLCanvasElement>() : new WebGPURenderer<HTMLCanvasElement>()
    try {
      await initRendererWithTimeout(
        renderer,
        {
          ...options,
          autoDensity: true,
          backgroundAlpha: 0,
          // The video's rim is smoothed where it is painted, and sampling every pixel several times is costly.
          antialias: false,
          failIfMajorPerformanceCaveat: false,
          powerPreference: 'high-performance',
        },
        backend,
      )
      if (backend === 'webgl' && !((renderer as WebGLRenderer).gl instanceof WebGL2RenderingContext)) {
        throw new Error('WebGL 2 is unavailable')
      }
      capBatchTextures(renderer)
      // Rows of pixels follow each other without gaps, whatever their length: half of many a width is no multiple of four.
      if (renderer instanceof WebGLRenderer) renderer.gl.pixelStorei(renderer.gl.UNPACK_ALIGNMENT, 1)
      if (!paintsKnownPixel(renderer)) throw new Error('Renderer started but draws nothing')
      watchForLoss(renderer)
      return { renderer, backend: backendOf(renderer), isSoftware: isSoftwareRenderer(renderer) }
    } catch (error) {
      attempts.push(`${backend}: ${rendererInitErrorText(error)} (after ${Math.round(performance.now() - started)}ms)`)
      destroyQuietly(renderer)
    }
  }
  throw new Error(`${failure} Attempted: ${attempts.join(' | ')}`)
}

/** A back end that fails may take the engine's drawing process with it; until that has started again, no page gets a context. */
async function webglIsBack(): Promise<void> {
  for (let attempt = 0; attempt < 20; attempt += 1) {
    const context = document.createElement('canvas').getContext('webgl2')
    context?.getExtension('WEBGL_lose_context')?.loseContext()
    if (context) return
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
}

const lostRenderers = new WeakSet<Renderer>()

/** What was lost stays lost: the engine may give the canvas a new context, but not what had been drawn into the old one. */
function watchForLoss(renderer: Renderer<HTMLCanvasElement>): void {
  const lose = () => void lostRenderers.add(renderer)
  if (renderer instanceof WebGLRenderer) renderer.canvas.addEventListener('webglcontextlost', lose)
  else void (renderer as WebGPURenderer).gpu.device.lost.then(lose)
}

/** Without this, pictures read from a renderer whose driver has crashed would be black or old ones, and nobody would be told. */
export function assertNotLost(renderer: Renderer): void {
  if (lostRenderers.has(renderer) || (renderer instanceof WebGLRenderer && renderer.gl.isContextLost())) {
    throw new Error('The graphics driver has stopped in the middle of the work. Please try again.')
  }
}

const backendOf = (renderer: Renderer): RenderBackend => (renderer.type === RendererType.WEBGPU ? 'webgpu' : 'webgl')

async function initRendererWithTimeout<Options extends object>(
  renderer: { init(options: Options): Promise<void> },
  options: Options,
  backend: string,
): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(
      () => reject(new Error(`Initialization timed out after ${startLimitMs}ms for ${backend} renderer`)),
      startLimitMs,
    )
  })
  try {
    await Promise.race([renderer.init(options), late])
  } finally {
    clearTimeout(timer)
  }
}

function rendererInitErrorText(failure: unknown): string {
  if (failure instanceof Error) return failure.message
  return failure === undefined || failure === null ? 'Unknown renderer init error' : String(failure)
}

export function destroyQuietly(renderer: { destroy(options?: { removeView: boolean }): void }): void {
  try {
    renderer.destroy({ removeView: true })
  } catch {
    // A renderer that never came up has little to let go of.
  }
}

// The shader that draws batches samples every texture it could hold, which costs a software renderer dearly. WebGPU
// allows 16 at most, also when a WebGL renderer of the same page has made the shared shader before.
function capBatchTextures(renderer: Renderer): void {
  const limits = renderer.limits as { maxBatchableTextures: number }
  limits.maxBatchableTextures = isSoftwareRenderer(renderer) ? 1 : Math.min(16, limits.maxBatchableTextures)
}

function isSoftwareRenderer(renderer: Renderer): boolean {
  if (renderer.type === RendererType.WEBGPU) {
    const { adapter } = (renderer as WebGPURenderer).gpu
    const { vendor, architecture, description } = adapter.info
    return isSoftwareName(`${vendor} ${architecture} ${description}`)
  }
  return isSoftwareContext((renderer as WebGLRenderer).gl)
}

/** A back end may start and yet show nothing. What is read back here goes the way that every picture goes. */
function paintsKnownPixel(renderer: Renderer<HTMLCanvasElement>): boolean {
  const probe = new Container()
  probe.addChild(new Graphics().rect(0, 0, renderer.width, renderer.height).fill('#3366cc'))
  renderer.render(probe)
  const copy = new OffscreenCanvas(1, 1).getContext('2d')
  copy?.drawImage(renderer.canvas, 0, 0, 1, 1, 0, 0, 1, 1)
  const [red, green, blue, alpha] = copy?.getImageData(0, 0, 1, 1).data ?? []
  probe.destroy({ children: true })
  renderer.render(new Container())
  const near = (value: number | undefined, expected: number) => Math.abs((value ?? -99) - expected) <= 4
  return near(red, 0x33) && near(green, 0x66) && near(blue, 0xcc) && near(alpha, 0xff)
}
