/*
 * Checks what a stored wallpaper value turns into: a source to draw, a start for a new recording,
 * a video address or a thumbnail. A stubbed `window` holds a host that fails for each path with
 * 'gone' in it and otherwise answers with fixed data. The last test pins the list of shipped
 * wallpapers and the way an entry is made from a file name.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { eventually } from '../../../testing/eventually'
import { getWallpaperThumbnail, isVideoPath, presentWallpaper, resolveImageSource, resolveMediaSourceUrl } from './asset-sources'
import { BUILTIN_WALLPAPERS, makeWallpaperEntry } from './wallpapers'

/**
 * The listing decides which shipped files exist. Each file read gives the bytes 1, 2, 3, which are
 * 'AQID' in base64, so that text in a result shows that the host read the file.
 */
const appApi = {
  listAssetDirectory: vi.fn(async () => ({ success: true, files: ['tahoe-light.jpg', 'here.jpg'] })),
  readLocalFile: vi.fn(async (path: string) => (path.includes('gone') ? { success: false } : { success: true, data: new Uint8Array([1, 2, 3]) })),
  getLocalMediaUrl: vi.fn(async (path: string) => (path.includes('gone') ? { success: false } : { success: true, url: `http://127.0.0.1:9/video?path=${encodeURIComponent(path)}` })),
  generateWallpaperThumbnail: vi.fn(),
}

beforeEach(() => {
  vi.stubGlobal('window', { appApi })
  vi.stubGlobal('location', { protocol: 'http:' })
})

describe('a wallpaper', () => {
  // 'left-out.jpg' is not in the listing and gives way to the default. The last path cannot be
  // read, but its file name is in the listing, so the shipped picture serves; 'gone.png' has no
  // such namesake and stays a file address.
  it.each([
    ['#ff0000', '#ff0000'],
    ['linear-gradient(red, blue)', 'linear-gradient(red, blue)'],
    ['https://example.org/a.png', 'https://example.org/a.png'],
    ['/wallpapers/here.jpg', '/wallpapers/here.jpg'],
    ['/wallpapers/left-out.jpg', '/wallpapers/tahoe-light.jpg'],
    ['/home/me/my picture.png', 'data:image/png;base64,AQID'],
    ['file:///home/me/b.jpg', 'data:image/jpeg;base64,AQID'],
    ['/home/me/gone.png', 'file:///home/me/gone.png'],
    ['/opt/gone/assets/wallpapers/here.jpg', '/wallpapers/here.jpg'],
  ])('%s is drawn from %s', async (value, expected) => {
    expect(await resolveImageSource(value)).toBe(expected)
  })

  // Here an unreadable file gives way to the default wallpaper, while drawing it above still
  // answers with its address. What is there comes back unchanged, not resolved.
  it.each([
    ['#ff0000', true], ['/wallpapers/here.jpg', true], ['file:///home/me/b.jpg', true], ['data:image/png;base64,AQID', true], ['/home/me/film.mp4', true],
    ['file:///home/me/gone.png', false], ['/home/me/gone.mp4', false],
  ])('%s begins a new recording: %s', async (value, isThere) => {
    expect(await presentWallpaper(value)).toBe(isThere ? value : '/wallpapers/tahoe-light.jpg')
  })

  it('may be a video', async () => {
    // The ending counts in any case and before a query, in the path that a query carries, and
    // after a question mark that belongs to the file's name. In 'clip.mp4.png' only the last
    // ending counts.
    const videos = ['clip.MP4?t=3', 'http://127.0.0.1:9/video?path=%2Fa.webm', '/home/me/Why?.mp4', 'file:///home/me/Why%3F.mp4']
    expect([...videos, 'clip.mp4.png', ''].map(isVideoPath)).toEqual([true, true, true, true, false, false])
    expect(await resolveMediaSourceUrl('/home/me/a b.mp4')).toBe('http://127.0.0.1:9/video?path=%2Fhome%2Fme%2Fa%20b.mp4')
    // A shipped video keeps its page path instead of getting an address from the host.
    expect(await resolveMediaSourceUrl('/wallpapers/wispysky.mp4')).toBe('/wallpapers/wispysky.mp4')
  })

  it('has a thumbnail from the host, three at a time, and its picture when the host has none', async () => {
    // Holds the answer of each call the host has received, so its length tells how many have
    // begun.
    const waiting: ((answer: object) => void)[] = []
    appApi.generateWallpaperThumbnail.mockImplementation(() => new Promise((resolve) => waiting.push(resolve)))
    const thumbnails = ['/a.png', '/b.png', '/c.png', '/d.png'].map(getWallpaperThumbnail)
    // The fourth picture is asked for only after one of the first three has its answer.
    await eventually(() => expect(waiting).toHaveLength(3))
    waiting[0]!({ success: true, data: new Uint8Array([9]) })
    expect(await thumbnails[0]).toBe('data:image/jpeg;base64,CQ==')
    await eventually(() => expect(waiting).toHaveLength(4))
    // The first was answered above. The refused fourth falls back to reading '/d.png' itself,
    // hence the bytes 1, 2, 3 as a PNG.
    for (const answer of waiting.slice(1)) answer({ success: false })
    expect(await thumbnails[3]).toBe('data:image/png;base64,AQID')
  })
})

it('shipped wallpapers keep the ids and paths that projects store', () => {
  expect(BUILTIN_WALLPAPERS).toHaveLength(25)
  expect(new Set(BUILTIN_WALLPAPERS.map(({ id }) => id)).size).toBe(25)
  // Runs of underscores, dashes and spaces become one dash in the id and one space in the label.
  // The relative path keeps the file name as it is, while the public path encodes its space.
  expect(makeWallpaperEntry('my_Own--picture 2.JPG')).toEqual({
    id: 'my-own-picture-2',
    label: 'My Own Picture 2',
    relativePath: 'wallpapers/my_Own--picture 2.JPG',
    publicPath: '/wallpapers/my_Own--picture%202.JPG',
  })
})
