const scheme = /^file:\/\//i

/** "/C:/…" is how a URL writes a drive path. */
const withoutSlashBeforeDrive = (path: string) => path.replace(/^\/(?=[a-z]:)/i, '')

function decode(path: string) {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

/** Turns a file URL into a local path; any other text comes back as it is. */
export function fileUrlToPath(text: string): string {
  const trimmed = text.trim()
  if (!scheme.test(trimmed)) return text
  if (!URL.canParse(trimmed)) return withoutSlashBeforeDrive(decode(trimmed.replace(scheme, '')))
  const { host, pathname } = new URL(trimmed)
  const path = decode(pathname)
  if (host === '' || host === 'localhost') return withoutSlashBeforeDrive(path)
  return `//${host}${path.startsWith('/') ? '' : '/'}${path}`.replaceAll('/', '\\')
}

const encodeSegments = (path: string) => path.split('/').map(encodeURIComponent).join('/')

/** The "file://" URL of a local path: a drive path, a network share or a path from the root. */
export function pathToFileUrl(path: string): string {
  const slashed = path.replaceAll('\\', '/')
  if (/^[a-z]:\//i.test(slashed)) return `file:///${slashed.slice(0, 2)}${encodeSegments(slashed.slice(2))}`
  if (slashed.startsWith('//')) {
    const [host, ...share] = slashed.replace(/^\/+/, '').split('/')
    return `file://${host}/${encodeSegments(share.join('/'))}`
  }
  return `file://${encodeSegments(slashed.startsWith('/') ? slashed : `/${slashed}`)}`
}
