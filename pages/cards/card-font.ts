// The cards' typeface comes with the application. A page and a worker each load it for themselves, before they draw.

import cyrillicExtUrl from '@fontsource-variable/inter/files/inter-cyrillic-ext-wght-normal.woff2'
import cyrillicUrl from '@fontsource-variable/inter/files/inter-cyrillic-wght-normal.woff2'
import extraUrl from '@fontsource-variable/inter/files/inter-extra-wght-normal.woff2'
import greekExtUrl from '@fontsource-variable/inter/files/inter-greek-ext-wght-normal.woff2'
import greekUrl from '@fontsource-variable/inter/files/inter-greek-wght-normal.woff2'
import latinExtUrl from '@fontsource-variable/inter/files/inter-latin-ext-wght-normal.woff2'
import latinUrl from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2'
import vietnameseUrl from '@fontsource-variable/inter/files/inter-vietnamese-wght-normal.woff2'

export const cardFontFamily = 'Inter, system-ui, sans-serif'

/** Of two files that have a letter, the later one draws it. */
const files = [extraUrl, vietnameseUrl, greekExtUrl, greekUrl, cyrillicExtUrl, cyrillicUrl, latinExtUrl, latinUrl]

let loading: Promise<void> | null = null

/** A file that cannot be loaded leaves its letters to the system's own font. */
export function loadCardFont(): Promise<void> {
  const fonts = globalThis.document?.fonts ?? (self as unknown as { fonts: FontFaceSet }).fonts
  loading ??= Promise.allSettled(files.map(async (url) => {
    const face = new FontFace('Inter', `url(${url})`, { weight: '100 900' })
    fonts.add(await face.load())
  })).then(() => {})
  return loading
}
