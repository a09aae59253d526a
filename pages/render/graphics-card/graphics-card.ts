/** Names under which the processor draws in place of a graphics card. */
const softwareNames = /swiftshader|llvmpipe|softpipe|lavapipe|software/i

export const isSoftwareName = (name: string): boolean => softwareNames.test(name)

export function isSoftwareContext(gl: WebGL2RenderingContext): boolean {
  const names = gl.getExtension('WEBGL_debug_renderer_info')
  return isSoftwareName(String(gl.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : gl.RENDERER)))
}

/** Whether a graphics card draws for this page. Without one, the compositor in planes is many times as fast as the scene library. */
export function hasGraphicsCard(): boolean {
  const gl = document.createElement('canvas').getContext('webgl2')
  if (!gl) return false
  const isSoftware = isSoftwareContext(gl)
  gl.getExtension('WEBGL_lose_context')?.loseContext()
  return !isSoftware
}
