/*
 * Starts the WebAssembly that paints, and gives its exports a type. The bytes are compiled once
 * and the module is shared, while each call of `startKernels` makes an instance with its own
 * memory. A `Place` is therefore only valid for the kernels that allocated it.
 */
import { kernelBytes } from '../../../workers/kernels/compiled'

/** A place in the kernels' memory; 0 stands for nothing. */
export type Place = number

/** What the WebAssembly in workers/kernels/picture exports. */
export interface PictureKernels {
  /**
   * When the memory grows, its old `buffer` is detached, so views on it have to be made anew after
   * an allocation.
   */
  memory: WebAssembly.Memory
  allocate(bytes: number): Place
  release(place: Place): void
  /** 1 or 0. */
  isSame(plane: Place, other: Place, stride: number, width: number, height: number): number
  fill(plane: Place, stride: number, fromX: number, toX: number, fromY: number, toY: number, value: number): void
  /**
   * Sets the columns and the sampling for the next `layPicture`, `layOver` or `layColor`, which
   * are given rows only. It has to be called again before each plane or part.
   */
  place(
    x: number, endX: number, startX: number, stepX: number, lowX: number, highX: number,
    startY: number, stepY: number, lowY: number, highY: number,
  ): void
  /**
   * A `source` of 0 lays solid alpha, for films without an alpha plane.
   */
  layPicture(
    source: Place, sourceStride: number, target: Place, targetStride: number, fromY: number, toY: number,
    left: number, top: number, width: number, height: number, radius: number,
  ): void
  layOver(
    source: Place, alpha: Place, sourceStride: number, target: Place, targetStride: number, fromY: number, toY: number, opacity: number,
  ): void
  layColor(
    color: number, alpha: Place, sourceStride: number, target: Place, targetStride: number, fromY: number, toY: number, opacity: number,
  ): void
  /**
   * Needs no `place` before it, as it gets its own start and steps. `opacity` is a fraction here,
   * but 0 to 255 in `layOver`.
   */
  layTurned(
    source: Place, alpha: Place, sourceStride: number, width: number, height: number,
    target: Place, targetStride: number, fromX: number, toX: number, fromY: number, toY: number,
    startX: number, startY: number, stepX: number, stepY: number, opacity: number,
  ): void
  /**
   * `inner` is -1 for a disc, as 0 would be a ring whose hole has just closed.
   */
  layRing(
    target: Place, stride: number, fromX: number, toX: number, fromY: number, toY: number,
    centreX: number, centreY: number, inner: number, outer: number, value: number, alpha: number,
  ): void
  halve(source: Place, sourceStride: number, width: number, height: number, target: Place, targetStride: number): void
  mixMoved(
    source: Place, target: Place, stride: number, height: number, taps: Place, count: number,
    fromX: number, toX: number, fromY: number, toY: number,
  ): void
  mixShrunk(
    source: Place, target: Place, stride: number, height: number,
    centreX: number, centreY: number, copies: Place, count: number, fromX: number, toX: number, fromY: number, toY: number,
  ): void
  cover(plane: Place, alpha: Place, bytes: number): void
  sink(plane: Place, bytes: number, value: number, amount: number): void
  convertPixels(
    pixels: Place, width: number, height: number, stride: number,
    luma: Place, u: Place, v: Place, alpha: Place, halfAlpha: Place, toPlanes: Place,
  ): void
  recolor(luma: Place, u: Place, v: Place, stride: number, width: number, height: number, toColor: Place, toPlanes: Place): void
  splitColors(source: Place, sourceStride: number, u: Place, v: Place, stride: number, width: number, height: number): void
  turn(source: Place, sourceStride: number, target: Place, targetStride: number, width: number, height: number, quarters: number): void
}

/** Sixteen samples make at least four pixels: so much smaller can a picture be shown in one go. */
export const LARGEST_STEP = 3.5

let compiled: Promise<WebAssembly.Module> | null = null

/** Each painter has its own, and with it all its pictures: they go together. */
export async function startKernels(): Promise<PictureKernels> {
  // The promise is stored before anything is awaited, so painters that start at the same time
  // share one compilation.
  compiled ??= WebAssembly.compile(kernelBytes)
  // An error thrown here passes through the WebAssembly to whoever called the kernel.
  const abort = () => {
    throw new Error('There is not enough memory to paint the picture.')
  }
  const { exports } = await WebAssembly.instantiate(await compiled, { env: { abort } })
  return exports as unknown as PictureKernels
}
