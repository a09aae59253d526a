// What the user shares on a Wayland desktop: pictures without the pointer, and the pointer's place beside them. They come
// through PipeWire's own library, which each such desktop has.

import koffi from 'koffi'
import { steadyNow } from '../../bridge/steady-time'
import type { Rectangle } from '../../desktop/desktop'
import { looksLikeTextCursor } from './cursor-picture'
import { BYTES_PER_PIXEL, opaquePart } from './opaque-part'
import { fillRoundCorners } from './round-corners'
import { readProperties, spa } from './spa-pod'

type Pointer = unknown

export interface SharedPicture {
  takenAtMs: number
  width: number
  height: number
  /** Row after row, four bytes for each pixel, in the order that FFmpeg calls `pixels`. */
  data: Buffer
  pixels: string
}

export interface SharedScreenEvents {
  /** In pixels of the pictures. `isText` when it stands between letters, as the text cursor. */
  onPointer(place: { x: number; y: number; width: number; height: number; isText: boolean }): void
  /** The window has another size from now on, or the screen. */
  onResize(): void
  onBroken(reason: string): void
}

const pixelFormats = new Map([[8, 'bgr0'], [7, 'rgb0'], [12, 'bgra'], [11, 'rgba']])
const [formatObject, buffersObject, metaObject] = [0x40003, 0x40004, 0x40005]
const [enumFormat, format, buffers, meta] = [3, 4, 5, 6]
const [formatKey, sizeKey, rateKey] = [0x20001, 0x20003, 0x20004]
const [croppingMeta, pointerMeta] = [2, 5]
const [video, raw] = [2, 1]
const outdated = 1
/** For a quarter of a second GNOME moves and stretches a window into its new size, and with some programs its pictures, too. */
const ARRIVING_MS = 300
const [inMemory, inSharedMemory] = [1 << 1, 1 << 2]

const wantedFormat = spa.object(formatObject, enumFormat, [
  [1, spa.id(video)], [2, spa.id(raw)],
  [formatKey, spa.oneOfIds(...pixelFormats.keys())],
  [sizeKey, spa.sizeBetween(1920, 1080, 1, 1, 16_384, 16_384)],
  [rateKey, spa.rateBetween(60, 1, 0, 1, 240, 1)],
])
const pointerBytes = (side: number) => 48 + side * side * BYTES_PER_PIXEL
const wantedBuffers = [
  spa.object(buffersObject, buffers, [[6, spa.intWithFlags(inMemory | inSharedMemory)]]),
  spa.object(metaObject, meta, [[1, spa.id(croppingMeta)], [2, spa.int(16)]]),
  spa.object(metaObject, meta, [[1, spa.id(pointerMeta)], [2, spa.intBetween(pointerBytes(64), pointerBytes(1), pointerBytes(384))]]),
]

const bytesAt = (place: Pointer, offset: number, length: number) => Buffer.from(koffi.view(place, offset + length)).subarray(offset)
const pointerAt = (place: Pointer, offset: number) => koffi.decode(place, offset, 'void*')
/** Never let go of: the library reads it as long as the program runs. */
function lasting(bytes: Buffer): Pointer {
  const place = koffi.alloc('uint8_t', bytes.length)
  koffi.encode(place, 'uint8_t', [...bytes], bytes.length)
  return place
}
function lastingList(pointers: Pointer[]): Pointer {
  const place = koffi.alloc('void*', pointers.length)
  koffi.encode(place, 'void*', pointers, pointers.length)
  return place
}
const listener = (signature: string, act: (...values: never[]) => void): Pointer => koffi.register(act, koffi.pointer(koffi.proto(signature)))

export class SharedScreen {
  /** What it shows now. One that stands still sends nothing more. */
  last!: SharedPicture
  private size = { width: 0, height: 0 }
  private pixels = ''
  private windowWasSeen = false
  /** The window's part, as the stream tells it. */
  private told: Rectangle | null = null
  /** When the window will have arrived in its new size. */
  private arrivesAtMs: number | null = null
  /** The film shows the window as it was before. */
  private isBehind = false
  /** As the stream tells it, and how many of the picture's pixels one of its steps is. */
  private pointer: { x: number; y: number } | null = null
  private pointerScale = 1
  private isText = false
  /** The part of the stream's pictures that is not an empty margin. */
  private seen: Rectangle | null = null
  private readonly followers = new Set<(picture: SharedPicture) => void>()

  /** Settles with the first picture. */
  static open(stream: number, events: SharedScreenEvents): Promise<SharedScreen> {
    return new Promise((resolve, reject) => {
      const screen = new SharedScreen(events)
      let isOpen = false
      screen.connect(stream, (reason) => isOpen ? events.onBroken(reason) : reject(new Error(reason)))
      const release = screen.follow(() => {
        isOpen = true
        release()
        resolve(screen)
      })
    })
  }

  private constructor(private readonly events: SharedScreenEvents) {}

  scalePointer(scale: number): void {
    this.pointerScale = scale
    this.tellPointer()
  }

  follow(follower: (picture: SharedPicture) => void): () => void {
    this.followers.add(follower)
    return () => { this.followers.delete(follower) }
  }

  private connect(node: number, fail: (reason: string) => void): void {
    const library = koffi.load('libpipewire-0.3.so.0')
    const call = (signature: string) => library.func(signature)
    const updateParams = call('int pw_stream_update_params(void*, void*, uint32_t)')
    const setActive = call('int pw_stream_set_active(void*, bool)')
    const take = call('void* pw_stream_dequeue_buffer(void*)')
    const giveBack = call('int pw_stream_queue_buffer(void*, void*)')
    let stream: Pointer = null

    const stateChanged = listener('void pw_state(void*, int, int, const char*)', (_data: never, _before: never, state: number, error: string) => {
      if (state < 0) fail(error || 'The screen is no longer shared')
    })
    const paramChanged = listener('void pw_param(void*, uint32_t, void*)', (_data: never, which: number, param: Pointer) => {
      if (which !== format || !param) return
      const properties = readProperties(bytesAt(param, 8, bytesAt(param, 0, 4).readUInt32LE(0)))
      const [width, height] = properties.get(sizeKey)!
      this.size = { width, height }
      this.pixels = pixelFormats.get(properties.get(formatKey)![0])!
      updateParams(stream, lastingList(wantedBuffers.map(lasting)), wantedBuffers.length)
    })
    const process = listener('void pw_process(void*)', () => {
      for (let buffer = take(stream); buffer; buffer = take(stream)) {
        this.read(pointerAt(buffer, 0))
        giveBack(stream, buffer)
      }
      if (this.arrivesAtMs === null || steadyNow() < this.arrivesAtMs) return
      this.arrivesAtMs = null
      // A window that stands still sends no picture from where it has arrived, but each stream begins with one.
      for (const isActive of [false, true]) setActive(stream, isActive)
    })
    const events = koffi.alloc('void*', 12)
    koffi.encode(events, 'void*', [null, null, stateChanged, null, null, paramChanged, null, null, process, null, null, null], 12)
    const eventsVersion = 2
    koffi.encode(events, 'uint32_t', eventsVersion)

    call('void pw_init(void*, void*)')(null, null)
    const loop = call('void* pw_thread_loop_new(const char*, void*)')('tavrix', null)
    stream = call('void* pw_stream_new_simple(void*, const char*, void*, void*, void*)')(
      call('void* pw_thread_loop_get_loop(void*)')(loop), 'Tavrix',
      call('void* pw_properties_new_string(const char*)')('media.type=Video media.category=Capture media.role=Screen'), events, null)
    const [input, connectNow, mapBuffers] = [0, 1, 4]
    call('int pw_stream_connect(void*, int, uint32_t, int, void*, uint32_t)')(stream, input, node, connectNow | mapBuffers, lastingList([lasting(wantedFormat)]), 1)
    call('int pw_thread_loop_start(void*)')(loop)
  }

  /** Reads a buffer of the stream: pictures, and what is told beside them. */
  private read(content: Pointer): void {
    const [metas, metaList, data] = [bytesAt(content, 0, 4).readUInt32LE(0), pointerAt(content, 8), pointerAt(content, 16)]
    let used: Rectangle = { x: 0, y: 0, ...this.size }
    let isCropped = false
    for (let index = 0; index < metas; index++) {
      const type = bytesAt(metaList, index * 16, 4).readUInt32LE(0)
      const told = pointerAt(metaList, index * 16 + 8)
      const values = bytesAt(told, 0, 16)
      // Without a number the pointer is elsewhere.
      if (type === pointerMeta && values.readUInt32LE(0)) {
        this.pointer = { x: values.readInt32LE(8), y: values.readInt32LE(12) }
        this.readShape(told)
      }
      // A window's picture may be as large as the screen, and the rest of it empty. Its fourth byte tells the margin in any format.
      if (type === croppingMeta && values.readUInt32LE(8)) {
        isCropped = true
        used = { x: values.readInt32LE(0), y: values.readInt32LE(4), width: values.readUInt32LE(8), height: values.readUInt32LE(12) }
      }
    }
    const chunk = bytesAt(pointerAt(data, 32), 0, 16)
    const [offset, size, stride, flags] = [chunk.readUInt32LE(0), chunk.readUInt32LE(4), chunk.readInt32LE(8), chunk.readUInt32LE(12)]
    // Where only the pointer has moved there is no picture, or an old one that is marked as such.
    if (size > 0 && !(flags & outdated)) {
      const whole = bytesAt(pointerAt(data, 24), offset, size)
      if (isCropped) this.noteSize(used)
      // A window has a margin for its shadow, which must not be in the film.
      const window = isCropped || this.pixels.endsWith('a') ? opaquePart({ data: whole, stride, ...this.size }, used) : null
      // On its way to another size a window may lie in a corner of its picture, or reach beyond it. The last whole one stays then.
      const isWhole = window !== null && !(window.isUneven && this.arrivesAtMs !== null)
      this.isBehind = !isWhole && this.windowWasSeen
      if (!this.isBehind) this.takePicture(whole, stride, window ?? used, window?.opacity)
      this.windowWasSeen ||= isWhole
    }
    this.tellPointer()
  }

  private noteSize(told: Rectangle): void {
    if (told.width === this.told?.width && told.height === this.told.height) return
    if (this.told) this.arrivesAtMs = steadyNow() + ARRIVING_MS
    this.told = told
  }

  private tellPointer(): void {
    const { pointer, pointerScale, seen, isText } = this
    // The pointer counts from where the window is now.
    if (!pointer || !seen || this.isBehind) return
    const { width, height } = seen
    this.events.onPointer({ x: pointer.x * pointerScale - seen.x, y: pointer.y * pointerScale - seen.y, width, height, isText })
  }

  /** The pointer's picture comes only when it has changed, and has no name. */
  private readShape(told: Pointer): void {
    const head = bytesAt(told, 0, 28)
    const [yhot, bitmap] = [head.readInt32LE(20), head.readUInt32LE(24)]
    if (bitmap === 0) return
    const [width, height, pixels] = [4, 8, 16].map((offset) => bytesAt(told, bitmap, 20).readUInt32LE(offset))
    // A program may hide the pointer.
    if (width === 0 || height === 0) return
    this.isText = looksLikeTextCursor({ width, height, yhot, cursorImage: bytesAt(told, bitmap + pixels, width * height * BYTES_PER_PIXEL) })
  }

  /** `opacity` is a window's own; a screen has none. */
  private takePicture(whole: Buffer, stride: number, seen: Rectangle, opacity?: number): void {
    if (seen.width < 2 || seen.height < 2) return
    const before = this.seen
    this.seen = seen
    const row = seen.width * BYTES_PER_PIXEL
    const data = Buffer.allocUnsafe(row * seen.height)
    const start = seen.y * stride + seen.x * BYTES_PER_PIXEL
    if (row === stride) whole.copy(data, 0, start)
    else for (let y = 0; y < seen.height; y++) whole.copy(data, y * row, start + y * stride, start + y * stride + row)
    if (opacity) fillRoundCorners(data, seen, opacity)
    this.last = { takenAtMs: steadyNow(), width: seen.width, height: seen.height, data, pixels: this.pixels }
    if (before && (before.width !== seen.width || before.height !== seen.height)) this.events.onResize()
    for (const tell of [...this.followers]) tell(this.last)
  }
}
