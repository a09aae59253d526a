/**
 * The application's icon: a T that stands on a record button. Writes public/app-icons/ and the two tray pictures.
 *   npx tsx scripts/art/app-icons.ts
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'

const publicDir = join(import.meta.dirname, '..', '..', 'public')
const sizes = [16, 24, 32, 48, 64, 128, 256, 512, 1024]
const red = '#f0443a'

interface Mark { letter: string; ring: string; dot: string }

/** On a grid of 1024. */
const mark: Mark = {
  letter: '<path d="M256 190h512a88 88 0 0 1 0 176H640q-40 0-40 40v42a196 196 0 1 1-176 0v-42q0-40-40-40H256a88 88 0 0 1 0-176z"/>',
  ring: '',
  dot: '<circle cx="512" cy="624" r="100"/>',
}

/** Small sizes are drawn on their own pixels, as a scaled picture would lose its edges. */
const smallMarks: Record<number, Mark> = {
  16: {
    letter: '<rect x="3" y="2" width="10" height="2" rx=".7"/><rect x="7" y="4" width="2" height="3"/>',
    ring: '<circle cx="8" cy="10" r="4"/>',
    dot: '<circle cx="8" cy="10" r="2"/>',
  },
  24: {
    letter: '<rect x="4" y="4" width="16" height="4" rx="2"/><rect x="10" y="7" width="4" height="4"/>',
    ring: '<circle cx="12" cy="15" r="5.4"/>',
    dot: '<circle cx="12" cy="15" r="2.5"/>',
  },
}

function appIcon(size: number): string {
  const small = smallMarks[size]
  const grid = small ? size : 1024
  const { letter, ring, dot } = small ?? mark
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${grid} ${grid}">
    <linearGradient id="ground" x2="0" y2="1"><stop stop-color="#4b83f8"/><stop offset="1" stop-color="#1f52dc"/></linearGradient>
    <rect width="${grid}" height="${grid}" rx="${grid * 0.2266}" fill="url(#ground)"/>
    <g fill="#fff">${letter}${ring}</g><g fill="${red}">${dot}</g></svg>`
}

/** With the margin and the soft shadow that icons have in that system's dock. */
function macIcon(size: number): string {
  if (smallMarks[size]) return appIcon(size)
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1024 1024">
    <filter id="shadow" x="-20%" y="-20%" width="140%" height="140%"><feDropShadow dy="12" stdDeviation="12" flood-opacity=".3"/></filter>
    <g filter="url(#shadow)"><svg x="100" y="100" width="824" height="824" viewBox="0 0 1024 1024">${appIcon(size)}</svg></g></svg>`
}

/** One colour and its transparency; the system paints it to match its menu bar. */
const trayTemplate = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="120 130 784 740">
  <mask id="hole"><rect width="1024" height="1024" fill="#fff"/><g fill="#000">${mark.dot}</g></mask><g mask="url(#hole)">${mark.letter}</g></svg>`

const recording = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24">
  <circle cx="12" cy="12" r="11" fill="${red}"/><circle cx="12" cy="12" r="5" fill="#fff"/></svg>`

const pictures = [
  ...sizes.flatMap((size) => [
    { path: `app-icons/tavrix-${size}.png`, size, svg: appIcon(size) },
    { path: `app-icons/tavrixmac-${size}.png`, size, svg: macIcon(size) },
  ]),
  { path: 'trayTemplate.png', size: 18, svg: trayTemplate },
  { path: 'rec-button.png', size: 96, svg: recording },
]

mkdirSync(join(publicDir, 'app-icons'), { recursive: true })
const browser = await chromium.launch({ executablePath: '/usr/bin/chromium' })
const page = await browser.newPage()
for (const { path, size, svg } of pictures) {
  await page.setViewportSize({ width: size, height: size })
  await page.setContent(`<style>body { margin: 0 } svg { display: block; width: 100vw; height: 100vh }</style>${svg}`)
  writeFileSync(join(publicDir, path), await page.screenshot({ omitBackground: true }))
}
await browser.close()
