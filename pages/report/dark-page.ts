const darkBelow = 128

/** Whether the widget lies on a dark page: by its background, else by what the system prefers. */
export function detectDarkPage(): boolean {
  for (const element of [document.body, document.documentElement]) {
    const channels = /^rgba?\(([^)]+)\)$/.exec(getComputedStyle(element).backgroundColor)?.[1].split(/[\s,/]+/).map(Number)
    if (!channels || channels.some(Number.isNaN)) continue
    const [red, green, blue, alpha = 1] = channels
    if (alpha >= 0.05) return (299 * red + 587 * green + 114 * blue) / 1000 < darkBelow
  }
  return matchMedia('(prefers-color-scheme: dark)').matches
}
