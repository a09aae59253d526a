/*
 * Uploads decoded video frames as textures and draws them on a mesh through a shader. A frame goes
 * in by one of two ways: as raw I420 planes that the shader converts to RGB, or as a whole picture
 * that the platform converts. Showing a frame replaces or refreshes the sources and records size,
 * turn and colour matrix; painting then writes placement, sampling and colours into the uniforms,
 * which every shader made here shares. Await each show before the next, and show before painting,
 * since painting uses the recorded size.
 */
import type { TextureSource } from 'pixi.js'
import { BufferImageSource, ImageSource, Mesh, MeshGeometry, Shader, UniformGroup } from 'pixi.js'
import type { ColorMatrix } from '../scene/color-matrix'
import type { PlacedPicture } from '../scene/layers'
import type { StartedRenderer } from './renderer-start'
import { shaderColors, yuvToRgbMatrix } from '../paint/video-color'
import { gpuPictureProgram, pictureProgram, planesProgram } from './video-shader'

type Upload = 'planes' | 'picture'

/** From a place in the seen picture to the one in the stored planes, about their middle. */
const unturned = [1, 0, 0, 1]
/**
 * Read in rows, 90 takes a seen (x, y) to the stored (y, -x): the seen top right (0.5, -0.5) comes
 * from the stored top left (-0.5, -0.5).
 */
const turns: Record<number, number[]> = { 90: [0, 1, -1, 0], 180: [-1, 0, 0, -1], 270: [0, -1, 1, 0] }

/**
 * Fills the shader's texture slot until a first frame arrives; the mesh stays hidden until then.
 */
const nothingYet = () => new BufferImageSource({ resource: new Uint8Array(4), width: 1, height: 1, format: 'rgba8unorm' })

/** A film's picture in the scene: takes decoded frames and paints the newest one inside its outline. */
export class VideoPicture {
  readonly view: Mesh<MeshGeometry, Shader>
  private readonly uniforms = new UniformGroup({
    uOutline: { value: new Float32Array(4), type: 'vec4<f32>' },
    uPicture: { value: new Float32Array([0, 0, 1, 1]), type: 'vec4<f32>' },
    uShown: { value: new Float32Array([0, 0, 1, 1]), type: 'vec4<f32>' },
    uTurn: { value: new Float32Array(unturned), type: 'vec4<f32>' },
    uRed: { value: new Float32Array(3), type: 'vec3<f32>' },
    uGreen: { value: new Float32Array(3), type: 'vec3<f32>' },
    uBlue: { value: new Float32Array(3), type: 'vec3<f32>' },
    uOffset: { value: new Float32Array(3), type: 'vec3<f32>' },
    uTap: { value: new Float32Array(2), type: 'vec2<f32>' },
    uRadius: { value: 0, type: 'f32' },
    uDetail: { value: 1, type: 'f32' },
    uUpperRadius: { value: 0, type: 'f32' },
  })
  /**
   * Can change from planes to picture, but not back.
   */
  private upload: Upload
  private sources: TextureSource[] = []
  /**
   * One buffer behind all three plane sources; null while whole pictures are uploaded.
   */
  private planes: Uint8Array<ArrayBuffer> | null = null
  /**
   * Our own clone behind the picture source. It has to stay open as long as the source may still
   * be uploaded from it.
   */
  private heldFrame: VideoFrame | null = null
  /** As it is seen. */
  private size = { width: 0, height: 0 }
  /**
   * As stored, before any turn, unlike the size above.
   */
  private planesSize = { width: 0, height: 0 }
  /**
   * Null for whole pictures, which arrive as RGB already.
   */
  private toRgb: ColorMatrix | null = null
  private colorsFor: { toRgb: ColorMatrix | null; grading: ColorMatrix | null } | null = null

  constructor(private readonly started: Pick<StartedRenderer, 'backend' | 'isSoftware'>) {
    // Without a graphics card it is far cheaper to hand over the decoder's own planes than to let the engine convert.
    this.upload = started.backend === 'webgl' && started.isSoftware ? 'planes' : 'picture'
    // A unit square of two triangles. Place and size travel in the uniforms, so the geometry stays
    // the same.
    const geometry = new MeshGeometry({
      positions: new Float32Array([0, 0, 1, 0, 1, 1, 0, 1]),
      uvs: new Float32Array(8),
      indices: new Uint32Array([0, 1, 2, 0, 2, 3]),
    })
    this.view = new Mesh({ geometry, shader: this.makeShader([nothingYet()]) })
    this.view.visible = false
  }

  /** Takes the frame's content; the frame stays the caller's. Frames are shown one after the other. */
  async show(frame: VideoFrame): Promise<void> {
    // The copy below relies on the three-plane layout of I420. The first frame in another format
    // switches to pictures for good.
    if (this.upload === 'planes' && frame.format !== 'I420') this.upload = 'picture'
    if (this.upload === 'planes') await this.showPlanes(frame)
    else this.showPicture(frame)
    this.view.visible = true
  }

  paint({ outline, isSquareAbove, picture, shown }: PlacedPicture, detail: number, grading: ColorMatrix | null = null): void {
    const uniforms = this.uniforms.uniforms
    uniforms.uOutline.set([outline.x, outline.y, outline.width, outline.height])
    uniforms.uPicture.set([picture.x, picture.y, picture.width, picture.height])
    const { width, height } = this.size
    // Half a source pixel inside the crop, or its neighbours would shine in at the rim.
    const insetX = 0.5 / Math.max(1, width)
    // At a width of 100 the inset is 0.005, so a full crop from 0 to 1 is sampled from 0.005 to
    // 0.995.
    const insetY = 0.5 / Math.max(1, height)
    uniforms.uShown.set([shown.x + insetX, shown.y + insetY, shown.x + shown.width - insetX, shown.y + shown.height - insetY])
    // No more than half the shorter side: an outline of 40 x 20 gets at most 10.
    uniforms.uRadius = Math.min(outline.radius, outline.width / 2, outline.height / 2)
    uniforms.uUpperRadius = isSquareAbove ? 0 : uniforms.uRadius
    uniforms.uDetail = detail
    // A picture shown much smaller takes several samples for each pixel, or fine text would flicker.
    const shrinks = width / Math.max(1, picture.width * detail)
    // A 1920 wide video shown 960 wide at detail 1 shrinks by 2 and gets taps a quarter pixel off;
    // at detail 2 it shrinks by 1 and gets none.
    const tap = shrinks > 1.25 ? 0.25 / detail : 0
    uniforms.uTap.set([tap / picture.width, tap / picture.height])
    this.grade(grading)
    // Most values are written into existing arrays, a change the library does not notice by
    // itself.
    this.uniforms.update()
  }

  destroy(): void {
    const { shader } = this.view
    this.view.destroy()
    shader?.destroy()
    this.letGoOfSources()
  }

  private grade(grading: ColorMatrix | null): void {
    const known = this.colorsFor
    // Matrices are compared by identity, so a changed grading must come as a new object.
    if (known && known.toRgb === this.toRgb && known.grading === grading) return
    const colors = shaderColors(this.toRgb, grading)
    const uniforms = this.uniforms.uniforms
    uniforms.uRed = colors.red
    uniforms.uGreen = colors.green
    uniforms.uBlue = colors.blue
    uniforms.uOffset = colors.offset
    this.colorsFor = { toRgb: this.toRgb, grading }
  }

  private async showPlanes(frame: VideoFrame): Promise<void> {
    const { width, height } = frame.visibleRect ?? { width: frame.codedWidth, height: frame.codedHeight }
    const halfWidth = Math.ceil(width / 2)
    const halfHeight = Math.ceil(height / 2)
    const luma = width * height
    const chroma = halfWidth * halfHeight
    const turned = turns[frame.rotation ?? 0]
    // A first entry of 0 marks a quarter turn, which swaps the sides: 64 x 32 is seen as 32 x 64.
    const isUpended = turned?.[0] === 0
    this.size = isUpended ? { width: height, height: width } : { width, height }
    this.uniforms.uniforms.uTurn.set(turned ?? unturned)
    if (!this.planes || this.planesSize.width !== width || this.planesSize.height !== height) {
      const planes = new Uint8Array(luma + 2 * chroma)
      this.planes = planes
      // These are views into the shared buffer, not copies, so later frames of the same size need
      // only refill it.
      const plane = (offset: number, w: number, h: number) =>
        new BufferImageSource({
          resource: planes.subarray(offset, offset + w * h),
          width: w,
          height: h,
          format: 'r8unorm',
          alphaMode: 'no-premultiply-alpha',
        })
      this.replaceSources([
        plane(0, width, height),
        plane(luma, halfWidth, halfHeight),
        plane(luma + chroma, halfWidth, halfHeight),
      ])
      this.planesSize = { width, height }
    }
    // Strides equal to the plane widths pack the rows without gaps, as the sources expect. The
    // frame must stay open until this is done.
    await frame.copyTo(this.planes, {
      layout: [
        { offset: 0, stride: width },
        { offset: luma, stride: halfWidth },
        { offset: luma + chroma, stride: halfWidth },
      ],
    })
    const { matrix, fullRange } = frame.colorSpace
    if (!this.toRgb) this.toRgb = yuvToRgbMatrix({ matrix, fullRange }, height)
    // The bytes changed in place, so each source has to be told to upload again.
    for (const source of this.sources) source.update()
  }

  private showPicture(frame: VideoFrame): void {
    // A clone has a lifetime of its own, so the caller may close the original at once.
    const own = frame.clone()
    const { displayWidth: width, displayHeight: height } = own
    const [source] = this.sources
    // With planes in use the first source holds luma alone and cannot take a picture.
    if (source && this.size.width === width && this.size.height === height && !this.planes) {
      source.resource = own
      source.update()
    } else {
      this.planes = null
      this.toRgb = null
      // The platform turns what it takes over as a picture.
      this.uniforms.uniforms.uTurn.set(unturned)
      this.replaceSources([new ImageSource({ resource: own, width, height, alphaMode: 'no-premultiply-alpha' })])
      this.size = { width, height }
    }
    // Closed only after the source points to the new frame. If the sources were replaced, the old
    // one is closed already and this does nothing.
    this.heldFrame?.close()
    this.heldFrame = own
  }

  private replaceSources(sources: TextureSource[]): void {
    // The mesh gets its new shader before the old shader and sources go, so it is never left with
    // destroyed ones.
    const before = this.view.shader
    this.view.shader = this.makeShader(sources)
    before?.destroy()
    this.letGoOfSources()
    this.sources = sources
  }

  private letGoOfSources(): void {
    for (const source of this.sources) source.destroy()
    this.sources = []
    this.heldFrame?.close()
    this.heldFrame = null
  }

  private makeShader([first, second, third]: TextureSource[]): Shader {
    if (this.started.backend === 'webgpu') {
      return new Shader({
        gpuProgram: gpuPictureProgram(),
        resources: { video: this.uniforms, uFirst: first, uSampler: first!.style },
      })
    }
    // A second source exists only for planes, so it decides which program fits.
    return second
      ? new Shader({ glProgram: planesProgram(), resources: { video: this.uniforms, uFirst: first, uSecond: second, uThird: third } })
      : new Shader({ glProgram: pictureProgram(), resources: { video: this.uniforms, uFirst: first } })
  }
}
