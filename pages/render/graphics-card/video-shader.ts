/*
 * Builds the GPU programs that paint one rectangle with the recording's picture. The vertex stage
 * stretches the incoming corners over the outline plus a rim of one screen pixel and hands on the
 * position in canvas pixels. From that position the fragment stage works out both the place in the
 * picture and the share of the pixel that the outline covers. The GLSL text exists in two
 * variants, for three separate planes or one texture, and the WGSL text repeats the one-texture
 * variant. A change to the outline or the grading therefore has to be made in both languages, or
 * the renderers will differ.
 */
import { GlProgram, GpuProgram } from 'pixi.js'
import { cornerExponent, roundingShare } from '../../model/rounded-rect'

/*
 * Draws the recording's picture inside its rounded outline: it samples, converts and grades the colours and softens the
 * rim in one pass, so that neither masks nor colour filters are needed.
 *
 * All lengths are canvas pixels before the camera. `uDetail` is the number of screen pixels for one of them. A corner's
 * edge is where x^4.5 + y^4.5 = 1; the distance to it is estimated from the slope there, with roots, as powers are slow.
 * Only bubbles that are nearly circles have smaller exponents.
 */

const glVertex = /* glsl */ `#version 300 es
precision highp float;
in vec2 aPosition;
out vec2 vPoint;
uniform mat3 uProjectionMatrix;
uniform mat3 uWorldTransformMatrix;
uniform mat3 uTransformMatrix;
uniform vec4 uOutline;
uniform float uDetail;

void main() {
  float rim = 1.0 / uDetail;
  vPoint = uOutline.xy - rim + aPosition * (uOutline.zw + 2.0 * rim);
  mat3 view = uProjectionMatrix * uWorldTransformMatrix * uTransformMatrix;
  gl_Position = vec4((view * vec3(vPoint, 1.0)).xy, 0.0, 1.0);
}
`

/**
 * The distance from a corner's edge is (x^n + y^n - 1) divided by the length of its gradient, n
 * times the slope. `share * share * share * sqrt(share)` is the power 3.5, so it fits only an
 * exponent of 4.5. Past `roundingShare` the exponent falls in a straight line and reaches 2, a
 * circle, when the radius equals the longer half side. That factor is written with `.0` behind it,
 * so it must come out whole. Coverage is 0.5 on the edge, 1 half a screen pixel inside and 0 half
 * a pixel outside. Testing for `radius > 0.0` prevents a division by zero.
 */
const glFragment = (planes: boolean) => /* glsl */ `#version 300 es
precision highp float;
in vec2 vPoint;
out vec4 finalColor;
uniform vec4 uOutline;
uniform float uRadius;
uniform float uUpperRadius;
uniform float uDetail;
uniform vec4 uPicture;
uniform vec4 uShown;
uniform vec4 uTurn;
uniform vec2 uTap;
uniform vec3 uRed;
uniform vec3 uGreen;
uniform vec3 uBlue;
uniform vec3 uOffset;
uniform sampler2D uFirst;
${planes ? 'uniform sampler2D uSecond;\nuniform sampler2D uThird;' : ''}

float coverage() {
  vec2 reach = uOutline.zw * 0.5;
  float radius = vPoint.y < uOutline.y + reach.y ? uUpperRadius : uRadius;
  vec2 corner = abs(vPoint - uOutline.xy - reach) - (reach - radius);
  float outside = max(corner.x, corner.y) - radius;
  if (corner.x > 0.0 && corner.y > 0.0 && radius > 0.0) {
    vec2 share = corner / radius;
    vec2 slope = share * share * share * sqrt(share);
    float exponent = float(${cornerExponent});
    float roundness = radius / max(reach.x, reach.y) - ${roundingShare};
    if (roundness > 0.0) {
      exponent -= roundness * ${(cornerExponent - 2) / (1 - roundingShare)}.0;
      slope = pow(share, vec2(exponent - 1.0));
    }
    outside = radius * (dot(slope, share) - 1.0) / (exponent * length(slope));
  }
  return clamp(0.5 - outside * uDetail, 0.0, 1.0);
}

${
  planes
    ? /* glsl */ `
vec2 turned(vec2 at) {
  vec2 middle = at - 0.5;
  return 0.5 + vec2(dot(uTurn.xy, middle), dot(uTurn.zw, middle));
}
vec4 sampled(vec2 at) {
  vec2 stored = turned(at);
  float luma = texture(uFirst, stored).r;
  if (uTap.x > 0.0) {
    luma = 0.25 * (texture(uFirst, turned(at + uTap)).r + texture(uFirst, turned(at - uTap)).r
      + texture(uFirst, turned(at + vec2(uTap.x, -uTap.y))).r + texture(uFirst, turned(at + vec2(-uTap.x, uTap.y))).r);
  }
  return vec4(luma, texture(uSecond, stored).r, texture(uThird, stored).r, 1.0);
}`
    : /* glsl */ `
vec4 sampled(vec2 at) {
  if (uTap.x <= 0.0) return texture(uFirst, at);
  return 0.25 * (texture(uFirst, at + uTap) + texture(uFirst, at - uTap)
    + texture(uFirst, at + vec2(uTap.x, -uTap.y)) + texture(uFirst, at + vec2(-uTap.x, uTap.y)));
}`
}

void main() {
  vec2 at = clamp((vPoint - uPicture.xy) / uPicture.zw, uShown.xy, uShown.zw);
  vec4 value = sampled(at);
  vec3 color = vec3(dot(uRed, value.rgb), dot(uGreen, value.rgb), dot(uBlue, value.rgb)) + uOffset;
  finalColor = vec4(clamp(color, 0.0, 1.0), 1.0) * value.a * coverage();
}
`

/**
 * Uniforms are laid out in the order of the struct's fields, so `VideoUniforms` must keep the
 * order in which its buffer is filled. A `vec3` is aligned to 16 bytes: `uOffset` starts at byte
 * 112 and ends at 124, and `uTap` follows at 128. Four samples are taken here even without a tap;
 * they then fall on the same point, and their mean is the single sample that GLSL takes. The
 * colour leaves multiplied by its alpha, as in GLSL.
 */
const wgsl = /* wgsl */ `
struct GlobalUniforms {
  uProjectionMatrix: mat3x3<f32>,
  uWorldTransformMatrix: mat3x3<f32>,
  uWorldColorAlpha: vec4<f32>,
  uResolution: vec2<f32>,
}
struct LocalUniforms {
  uTransformMatrix: mat3x3<f32>,
  uColor: vec4<f32>,
  uRound: f32,
}
struct VideoUniforms {
  uOutline: vec4<f32>,
  uPicture: vec4<f32>,
  uShown: vec4<f32>,
  uTurn: vec4<f32>,
  uRed: vec3<f32>,
  uGreen: vec3<f32>,
  uBlue: vec3<f32>,
  uOffset: vec3<f32>,
  uTap: vec2<f32>,
  uRadius: f32,
  uDetail: f32,
  uUpperRadius: f32,
}
@group(0) @binding(0) var<uniform> globalUniforms: GlobalUniforms;
@group(1) @binding(0) var<uniform> localUniforms: LocalUniforms;
@group(2) @binding(0) var<uniform> video: VideoUniforms;
@group(2) @binding(1) var uFirst: texture_2d<f32>;
@group(2) @binding(2) var uSampler: sampler;

struct Corner {
  @builtin(position) position: vec4<f32>,
  @location(0) point: vec2<f32>,
}

@vertex
fn mainVertex(@location(0) aPosition: vec2<f32>) -> Corner {
  let rim = 1.0 / video.uDetail;
  let point = video.uOutline.xy - rim + aPosition * (video.uOutline.zw + 2.0 * rim);
  let view = globalUniforms.uProjectionMatrix * globalUniforms.uWorldTransformMatrix * localUniforms.uTransformMatrix;
  return Corner(vec4<f32>((view * vec3<f32>(point, 1.0)).xy, 0.0, 1.0), point);
}

fn coverage(point: vec2<f32>) -> f32 {
  let reach = video.uOutline.zw * 0.5;
  let radius = select(video.uRadius, video.uUpperRadius, point.y < video.uOutline.y + reach.y);
  let corner = abs(point - video.uOutline.xy - reach) - (reach - radius);
  var outside = max(corner.x, corner.y) - radius;
  if (corner.x > 0.0 && corner.y > 0.0 && radius > 0.0) {
    let share = corner / radius;
    var slope = share * share * share * sqrt(share);
    var exponent = ${cornerExponent};
    let roundness = radius / max(reach.x, reach.y) - ${roundingShare};
    if (roundness > 0.0) {
      exponent -= roundness * ${(cornerExponent - 2) / (1 - roundingShare)}.0;
      slope = pow(share, vec2<f32>(exponent - 1.0));
    }
    outside = radius * (dot(slope, share) - 1.0) / (exponent * length(slope));
  }
  return clamp(0.5 - outside * video.uDetail, 0.0, 1.0);
}

@fragment
fn mainFragment(in: Corner) -> @location(0) vec4<f32> {
  let at = clamp((in.point - video.uPicture.xy) / video.uPicture.zw, video.uShown.xy, video.uShown.zw);
  let tap = video.uTap;
  let value = 0.25 * (textureSample(uFirst, uSampler, at + tap) + textureSample(uFirst, uSampler, at - tap)
    + textureSample(uFirst, uSampler, at + vec2<f32>(tap.x, -tap.y))
    + textureSample(uFirst, uSampler, at + vec2<f32>(-tap.x, tap.y)));
  let color = vec3<f32>(dot(video.uRed, value.rgb), dot(video.uGreen, value.rgb), dot(video.uBlue, value.rgb)) + video.uOffset;
  return vec4<f32>(clamp(color, vec3<f32>(0.0), vec3<f32>(1.0)), 1.0) * value.a * coverage(in.point);
}
`

/**
 * Takes brightness and the two colour parts from three textures. Only this variant applies
 * `uTurn`, and only its brightness is averaged over four taps.
 */
export const planesProgram = () => GlProgram.from({ name: 'video-planes', vertex: glVertex, fragment: glFragment(true) })
/**
 * Takes all channels from `uFirst` alone; `uSecond` and `uThird` are not even declared, so there
 * is nothing to bind to them.
 */
export const pictureProgram = () => GlProgram.from({ name: 'video-picture', vertex: glVertex, fragment: glFragment(false) })
/**
 * Both stages come from the same source, so the entry points must match the function names in it.
 * There is no counterpart for planes, as the WGSL binds a single texture.
 */
export const gpuPictureProgram = () =>
  GpuProgram.from({
    name: 'video-picture',
    vertex: { source: wgsl, entryPoint: 'mainVertex' },
    fragment: { source: wgsl, entryPoint: 'mainFragment' },
  })
