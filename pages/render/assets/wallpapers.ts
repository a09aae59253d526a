/**
 * Builds the list of shipped wallpapers, deriving the id and both paths of each from its file
 * name. A label is derived too where none is given.
 */
export interface WallpaperEntry {
  id: string
  label: string
  relativePath: string
  publicPath: string
}

/**
 * "My Sky_2.jpg" gives the id "my-sky-2" and the label "My Sky 2". Only the public path is
 * encoded, as "/wallpapers/My%20Sky_2.jpg"; resolveAssetUrl encodes a relative path itself.
 */
export function makeWallpaperEntry(fileName: string, label?: string): WallpaperEntry {
  return {
    id: slugifyFileName(fileName),
    label: label ?? labelOf(fileName),
    relativePath: `wallpapers/${fileName}`,
    publicPath: `/wallpapers/${encodeURIComponent(fileName)}`,
  }
}

/**
 * Only the last extension goes: "a.b.jpg" becomes "a.b".
 */
const withoutExtension = (fileName: string) => fileName.replace(/\.[^.]*$/, '').trim()

function slugifyFileName(fileName: string): string {
  const slug = withoutExtension(fileName).toLowerCase().replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '')
  // A name without any Latin letter or digit leaves no slug, so the encoded name takes its place.
  return slug || `wallpaper-${encodeURIComponent(fileName).toLowerCase()}`
}

function labelOf(fileName: string): string {
  const words = withoutExtension(fileName).replace(/[_\s-]+/g, ' ').trim()
  return words.replace(/(^|\s)\S/g, (letter) => letter.toUpperCase()) || 'Wallpaper'
}

/**
 * Labels are written out because derived ones can differ: "ipad-17-dark.jpg" would become "Ipad 17
 * Dark".
 */
const shipped: [fileName: string, label: string][] = [
  ['tahoe-light.jpg', 'Tahoe Light'],
  ['tahoe-dark.jpg', 'Tahoe Dark'],
  ['midnight-8.jpg', 'Midnight 8'],
  ['ipad-17-dark.jpg', 'iPad 17 Dark'],
  ['ipad-17-light.jpg', 'iPad 17 Light'],
  ['sequoia-blue.jpg', 'Sequoia Blue'],
  ['sequoia-blue-orange.jpg', 'Sequoia Blue Orange'],
  ['ventura.jpg', 'Ventura'],
  ['sonoma-clouds.jpg', 'Sonoma Clouds'],
  ['sonoma-light.jpg', 'Sonoma Light'],
  ['sonoma-dark.jpg', 'Sonoma Dark'],
  ['glassmorphism-3.jpg', 'Glassmorphism 3'],
  ['glassmorphism-4.jpg', 'Glassmorphism 4'],
  ['energy-19.jpg', 'Energy 19'],
  ['wallpaper3.jpg', 'Wallpaper 3'],
  ['wallpaper4.jpg', 'Wallpaper 4'],
  ['cityscape.jpg', 'Cityscape'],
  ['levels.jpg', 'Levels'],
  ['wallpaper10.jpg', 'Wallpaper 10'],
  ['ventura-dark.jpg', 'Ventura Dark'],
  ['sonoma-evening.jpg', 'Sonoma Evening'],
  ['sonoma-horizon.jpg', 'Sonoma Horizon'],
  ['iridescent-9.jpg', 'Iridescent 9'],
  ['energy-17.jpg', 'Energy 17'],
  ['wispysky.mp4', 'Wispy Sky'],
]

/** The wallpapers that ship, in the order of the choice. Projects store their public paths. */
export const BUILTIN_WALLPAPERS: readonly WallpaperEntry[] = shipped.map(([fileName, label]) => makeWallpaperEntry(fileName, label))
