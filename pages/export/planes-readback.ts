import { Container, GlProgram, Mesh, MeshGeometry, RenderTexture, Shader, type WebGLRenderer } from 'pixi.js'
import { assertNotLost } from '../render/paint/renderer-start'
import { PaintedPicture } from './painted-picture'
import type { Planes } from './video-resampler'

const vertex = `#version 300 es
in vec2 aPosition;
void main() { gl_Position = vec4(aPosition * 2.0 - 1.0, 0.0, 1.0); }`

/**
 * Each texel of the target holds four neighbouring bytes of one plane: brightness above, below it the two colour planes
 * side by side. BT.709 in studio range, each colour sample the mean of four pixels.
 */
const fragment = `#version 300 es
precision highp float;
uniform sampler2D uPicture;
out vec4 packed;
const vec3 LUMA = vec3(0.2126, 0.7152, 0.0722);
vec3 pixel(ivec2 at) {
  ivec2 last = textureSize(uPicture, 0) - 1;
  return texelFetch(uPicture, min(at, last), 0).rgb;
}
float luma(ivec2 at) { return (16.0 + 219.0 * dot(pixel(at), LUMA)) / 255.0; }
float chroma(ivec2 at, bool red) {
  vec3 mean = 0.25 * (pixel(at) + pixel(at + ivec2(1, 0)) + pixel(at + ivec2(0, 1)) + pixel(at + ivec2(1, 1)));
  float y = dot(mean, LUMA);
  float difference = red ? (mean.r - y) / 1.5748 : (mean.b - y) / 1.8556;
  return (128.0 + 224.0 * difference) / 255.0;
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

/**
 * A picture that is painted first and packed into the planes that an encoder wants when it is done. Without a graphics
 * card this is far quicker than a frame made of the canvas, which is copied and converted several times.
 */
export class PlanesReadback {
  /** The finished picture. Whoever draws into them by hand says so with `finish`. */
  readonly planes: Planes
  private isFinished = false
  private readonly renderer: WebGLRenderer
  private readonly width: number
  private readonly height: number
  /** Rows are padded to whole texels of each plane. */
  private readonly stride: number
  private readonly picture: PaintedPicture
  private readonly packed: RenderTexture
  private readonly packer = new Container()
  private readonly shader: Shader

  constructor(renderer: WebGLRenderer, { width, height }: { width: number; height: number }) {
    this.renderer = renderer
    this.width = width
    this.height = height
    this.stride = Math.ceil(width / 8) * 8
    this.picture = new PaintedPicture(renderer, { width, height })
    this.packed = RenderTexture.create({ width: this.stride / 4, height: height * 1.5, antialias: false })
    this.planes = { bytes: new Uint8Array(this.stride * height * 1.5), stride: this.stride, size: { width, height } }
    const geometry = new MeshGeometry({
      positions: new Float32Array([0, 0, 1, 0, 1, 1, 0, 1]),
      uvs: new Float32Array(8),
      indices: new Uint32Array([0, 1, 2, 0, 2, 3]),
    })
    const glProgram = GlProgram.from({ vertex, fragment: fragment.replace('TEXELS', String(this.stride / 4)) })
    this.shader = new Shader({ glProgram, resources: { uPicture: this.picture.texture.source } })
    const mesh = new Mesh({ geometry, shader: this.shader })
    // The planes are numbers, not colours with an alpha. Only children have a blend mode of their own.
    mesh.blendMode = 'none'
    this.packer.addChild(mesh)
  }

  /** The picture to paint anew. */
  begin(): PaintedPicture {
    this.isFinished = false
    return this.picture
  }

  finish(): void {
    this.isFinished = true
  }

  /** Takes the painted picture over into the planes. */
  pack(): void {
    if (this.isFinished) return
    this.finish()
    this.renderer.render({ container: this.packer, target: this.packed, clear: false })
    this.renderer.renderTarget.bind({ target: this.packed, clear: false } as never)
    const { gl } = this.renderer
    const texels = this.stride / 4
    const luma = this.stride * this.height
    const chroma = luma / 4
    const read = (x: number, y: number, width: number, height: number, offset: number) =>
      gl.readPixels(x, y, width, height, gl.RGBA, gl.UNSIGNED_BYTE, this.planes.bytes, offset)
    read(0, 0, texels, this.height, 0)
    read(0, this.height, texels / 2, this.height / 2, luma)
    read(texels / 2, this.height, texels / 2, this.height / 2, luma + chroma)
    assertNotLost(this.renderer)
  }

  /** The frame copies the picture, so it may be asked for again. */
  capture(timestamp: number, duration: number): VideoFrame {
    this.pack()
    const luma = this.stride * this.height
    return new VideoFrame(this.planes.bytes, {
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
      colorSpace: { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false },
    })
  }

  destroy(): void {
    this.packer.destroy({ children: true })
    this.shader.destroy()
    this.packed.destroy(true)
    this.picture.destroy()
  }
}
