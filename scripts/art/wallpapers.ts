/**
 * Paints the wallpapers that ship, into public/wallpapers: `npx tsx scripts/art/wallpapers.ts [name ...]`.
 * Needs ImageMagick and FFmpeg.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { develop, writeJpeg } from './canvas'
import { paintings } from './paintings'

const folder = join(import.meta.dirname, '../../public/wallpapers')
const width = 2880
const height = 1620
const draft = process.env.DRAFT === '1'

const wanted = process.argv.slice(2)
mkdirSync(folder, { recursive: true })
for (const [name, painting] of Object.entries(paintings)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue
  const started = Date.now()
  const [w, h] = draft ? [480, 270] : [width, height]
  const file = draft ? `/tmp/${name}.png` : join(folder, `${name}.jpg`)
  writeJpeg(file, develop(painting, w!, h!), w!, h!, 400)
  console.log(`${name}: ${((Date.now() - started) / 1000).toFixed(1)} s`)
}
