/**
 * Paints the wallpapers that ship, into public/wallpapers: `npx tsx scripts/art/wallpapers.ts [name ...]`.
 * Needs ImageMagick and FFmpeg.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { develop, mix, run, smooth, writeJpeg } from './canvas'
import { cloudscape, paintings } from './paintings'

const folder = join(import.meta.dirname, '../../public/wallpapers')
const width = 2880
const height = 1620
/** A folder for small first looks. */
const draft = process.env.DRAFT

const wanted = process.argv.slice(2)
mkdirSync(join(folder, 'thumbnails'), { recursive: true })
for (const [name, painting] of Object.entries(paintings)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue
  const started = Date.now()
  const [w, h] = draft ? [480, 270] : [width, height]
  const file = draft ? join(draft, `${name}.png`) : join(folder, `${name}.jpg`)
  writeJpeg(file, develop(painting, w!, h!), w!, h!, 400)
  if (!draft) run('ffmpeg', ['-y', '-loglevel', 'error', '-i', file, '-vf', 'scale=-1:96:flags=lanczos', '-q:v', '4', join(folder, 'thumbnails', `${name}.jpg`)])
  console.log(`${name}: ${((Date.now() - started) / 1000).toFixed(1)} s`)
}

if (wanted.length === 0 || wanted.includes('wispysky')) paintDriftingSky()

/** Clouds that drift and begin again unseen: each picture blends into the one a whole round earlier. */
function paintDriftingSky(): void {
  const sky = cloudscape(84, { sky: ['#3f78c4', '#79abdf', '#c3def2', '#f3ece2'], light: '#ffffff', shade: '#a9bfdf' }, 0.42)
  const [w, h] = [640, 360]
  const fps = 24
  const seconds = draft ? 0.5 : 12
  const frames = fps * seconds
  const travel = 0.16
  const pixels = Array.from({ length: frames }, (_, frame) => {
    const share = frame / frames
    // Two skies on their way, the second a round behind; one fades in as the other fades out.
    return develop(
      (x, y) => mix(sky(x, y, share * travel), sky(x, y, (share - 1) * travel), smooth(0, 1, share)),
      w,
      h,
      { grain: 0, seed: frame + 1 },
    )
  })
  // Soft as clouds are, they are painted small and enlarged.
  run(
    'ffmpeg',
    [
      '-y', '-loglevel', 'error', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', `${w}x${h}`, '-r', String(fps), '-i', '-',
      '-vf', 'scale=1920:1080:flags=bicubic:out_color_matrix=bt709:out_range=tv,noise=alls=2:allf=t',
      '-c:v', 'libx264', '-preset', 'slow', '-crf', '25', '-g', '48', '-pix_fmt', 'yuv420p',
      '-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-movflags', '+faststart',
      draft ? join(draft, 'wispysky.mp4') : join(folder, 'wispysky.mp4'),
    ],
    Buffer.concat(pixels),
  )
  console.log('wispysky')
}
