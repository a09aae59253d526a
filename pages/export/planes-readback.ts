import { Container, GlProgram, Mesh, MeshGeometry, RenderTexture, Shader, type WebGLRenderer } from 'pixi.js'
import { assertNotLost } from '../render/graphics-card/renderer-start'
import { rgbToYuvMatrix } from '../render/paint/video-color'
import { PaintedPicture } from './painted-picture'

const vertex = `#version 300 es
in vec2 aPosition;
void main() { gl_Position = vec4(aPosition * 2.0 - 1.0, 0.0, 1.0); }`

/**
 * Each texel of the target holds four neighbouring bytes of one plane: brightness above, below it the two colour planes
 * side by side, each colour sample the mean of four pixels.
 */
const fragment = `#version 300 es
precision highp float;
uniform sampler2D uPicture;
out vec4 packed;
vec4 pixel(ivec2 at) {
  ivec2 last = textureSize(uPicture, 0) - 1;
  return vec4(texelFetch(uPicture, min(at, last), 0).rgb, 1.0);
}
float luma(ivec2 at) { return dot(pixel(at), LUMA); }
float chroma(ivec2 at, bool red) {
  vec4 mean = 0.25 * (pixel(at) + pixel(at + ivec2(1, 0)) + pixel(at + ivec2(0, 1)) + pixel(at + ivec2(1, 1)));
  return dot(mean, red ? RED : BLUE);
}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  int height = textureSize(uPicture, 0).y;
  if (at.y < height) {
    ivec2 from = ivec2(at.x * 4, at.y);
    packed = vec4(luma(from), luma(from + ivec2(1, 0)), luma(from + ivec2(2, 0)), luma(from + ivec2(3, 0)));
  } else {
    int half_ = TEXELS / 2;
    bool red = at.x >= half_;
    ivec2 from = ivec2((red ? at.x - half_ : at.x) * 8, (at.y - height) * 2);
    packed = vec4(chroma(from, red), chroma(from + ivec2(2, 0), red), chroma(from + ivec2(4, 0), red), chroma(from + ivec2(6, 0), red));
  }
}`

const ordinary: VideoColorSpaceInit = { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false }

/**
 * A picture that is painted first and packed into the planes that an encoder wants when it is done. Without a graphics
 * card this is far quicker than a frame made of the canvas, which is copied and converted several times.
 */
export class PlanesReadback {
  private readonly bytes: Uint8Array<ArrayBuffer>
  private readonly colorSpace: VideoColorSpaceInit
  private isPacked = false
  private readonly renderer: WebGLRenderer
  private readonly width: number
  private readonly height: number
  /** Rows are padded to whole texels of each plane. */
  private readonly stride: number
  private readonly picture: PaintedPicture
  private readonly packed: RenderTexture
  private readonly packer = new Container()
  private readonly shader: Shader

  constructor(renderer: WebGLRenderer, { width, height }: { width: number; height: number }, colorSpace = ordinary) {
    this.renderer = renderer
    this.colorSpace = colorSpace
    this.width = width
    this.height = height
    this.stride = Math.ceil(width / 8) * 8
    this.picture = new PaintedPicture(renderer, { width, height })
    this.packed = RenderTexture.create({ width: this.stride / 4, height: height * 1.5, antialias: false })
    this.bytes = new Uint8Array(this.stride * height * 1.5)
    const geometry = new MeshGeometry({
      positions: new Float32Array([0, 0, 1, 0, 1, 1, 0, 1]),
      uvs: new Float32Array(8),
      indices: new Uint32Array([0, 1, 2, 0, 2, 3]),
    })
    const matrix = rgbToYuvMatrix(colorSpace, height)
    const row = (index: number) => `vec4(${[0, 1, 2, 4].map((column) => matrix[index * 5 + column]!.toFixed(6)).join(', ')})`
    const program = { TEXELS: String(this.stride / 4), LUMA: row(0), BLUE: row(1), RED: row(2) }
    const glProgram = GlProgram.from({ vertex, fragment: fragment.replace(/TEXELS|LUMA|BLUE|RED/g, (name) => program[name as keyof typeof program]) })
    this.shader = new Shader({ glProgram, resources: { uPicture: this.picture.texture.source } })
    const mesh = new Mesh({ geometry, shader: this.shader })
    // The planes are numbers, not colours with an alpha. Only children have a blend mode of their own.
    mesh.blendMode = 'none'
    this.packer.addChild(mesh)
  }

  /** The picture to paint anew. */
  begin(): PaintedPicture {
    this.isPacked = false
    return this.picture
  }

  private pack(): void {
    if (this.isPacked) return
    this.isPacked = true
    this.renderer.render({ container: this.packer, target: this.packed, clear: false })
    this.renderer.renderTarget.bind({ target: this.packed, clear: false } as never)
    const { gl } = this.renderer
    const texels = this.stride / 4
    const luma = this.stride * this.height
    const chroma = luma / 4
    const read = (x: number, y: number, width: number, height: number, offset: number) =>
      gl.readPixels(x, y, width, height, gl.RGBA, gl.UNSIGNED_BYTE, this.bytes, offset)
    read(0, 0, texels, this.height, 0)
    read(0, this.height, texels / 2, this.height / 2, luma)
    read(texels / 2, this.height, texels / 2, this.height / 2, luma + chroma)
    assertNotLost(this.renderer)
  }

  /** The frame copies the picture, so it may be asked for again. */
  capture(timestamp: number, duration: number): VideoFrame {
    this.pack()
    const luma = this.stride * this.height
    return new VideoFrame(this.bytes, {
      format: 'I420',
      codedWidth: this.width,
      codedHeight: this.height,
      timestamp,
      duration,
      layout: [
        { offset: 0, stride: this.stride },
        { offset: luma, stride: this.stride / 2 },
        { offset: luma * 1.25, stride: this.stride / 2 },
      ],
      colorSpace: this.colorSpace,
    })
  }

  destroy(): void {
    this.packer.destroy({ children: true })
    this.shader.destroy()
    this.packed.destroy(true)
    this.picture.destroy()
  }
}
