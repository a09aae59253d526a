/*
 * Checks what pages get to see of the disk: thumbnails of wallpapers, listings of packaged
 * folders, and files that are read or approved for them. The packaged folder is moved into the
 * test's own user-data folder, and a second folder beside it plays the user's home, where pages
 * have no rights. The modules under test are loaded after these replacements. Files made by one
 * test stay for the next, so the tests use names that do not collide.
 */
import { userDataDir } from '../../testing/own-user-data'
import { execFileSync } from 'node:child_process'
import { mkdir, readdir, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, expect, test, vi } from 'vitest'

// Everything else in the module stays real; just the packaged folder moves to where the test can
// write.
vi.mock('../storage/folders', async (original) => ({ ...await original<object>(), PUBLIC_DIR: `${process.env.TAVRIX_USER_DATA_DIR}/public` }))
// All files of a test lie in the temporary folder, which pages may read.
vi.stubEnv('TMPDIR', '/nowhere')

/**
 * Static imports would run before the `TMPDIR` line above, so these modules are loaded here
 * instead.
 */
const { generateWallpaperThumbnail, getAssetBasePath, listAssetDirectory, readLocalFile } = await import('./asset-files')
const { approveMediaFile, approveMediaPath } = await import('./approved-media')

const wallpapers = join(userDataDir, 'public', 'wallpapers')
/**
 * It shares its beginning with the user-data path without lying inside it, so comparing the bare
 * text of the two paths would wrongly let it in.
 */
const outside = `${userDataDir}-home`
afterAll(() => rm(outside, { recursive: true, force: true }))

test('a picture gets a small one for each of its versions', async () => {
  await mkdir(wallpapers, { recursive: true })
  // The percent sign and the space matter below, where the same picture is named by a URL and they
  // arrive as `%25` and `%20`.
  const image = join(wallpapers, '50% blue.png')
  const draw = (size: string, path = image) => execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', `color=blue:s=${size}`, '-frames:v', '1', '-update', '1', path])
  const measure = (data: Uint8Array) => execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'stream=codec_name,width,height', '-of', 'csv=p=0', '-'], { input: data, encoding: 'utf8' }).trim()
  const cached = async () => (await readdir(join(userDataDir, 'wallpaper-thumbs'))).length
  draw('1920x1080')
  // Two requests at once for the same picture must agree and leave a single file in the cache.
  const [first, second] = await Promise.all([1, 2].map(() => generateWallpaperThumbnail(image)))
  // The shorter side becomes 96: 1920 × 96 / 1080 is 170.7, hence 171.
  expect(measure(first.data!)).toBe('mjpeg,171,96')
  expect(second).toEqual(first)
  expect(await cached()).toBe(1)
  draw('50x80')
  // Moves the time of change clearly ahead, since both drawings could otherwise fall within the
  // same tick of the clock.
  await utimes(image, new Date(), new Date(Date.now() + 5000))
  // Here the width is the shorter side, and the picture is enlarged: 80 × 96 / 50 is 153.6, hence
  // 154. The thumbnail of the earlier version stays in the cache, which makes two.
  expect(measure((await generateWallpaperThumbnail(`file://${encodeURI(image)}`)).data!)).toBe('mjpeg,96,154')
  expect(await cached()).toBe(2)

  // File systems commonly allow about 255 bytes for one name, so a path this long may not fit into
  // the name of a single cached file.
  const deep = join(wallpapers, 'x'.repeat(200))
  await mkdir(deep)
  draw('100x100', join(deep, 'a.png'))
  expect(await generateWallpaperThumbnail(join(deep, 'a.png'))).toMatchObject({ success: true })
  await writeFile(join(wallpapers, 'notes.txt'), 'no picture')
  expect(await generateWallpaperThumbnail(join(wallpapers, 'notes.txt'))).toEqual({ success: false, error: 'Failed to load image' })
})

test('pages see the packaged folders and read files that are theirs', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await mkdir(join(userDataDir, 'public', 'app-icons', 'inner'), { recursive: true })
  await mkdir(outside, { recursive: true })
  for (const name of ['a10.png', 'A2.png', 'a1.png']) await writeFile(join(userDataDir, 'public', 'app-icons', name), name)
  expect(fileURLToPath(getAssetBasePath()!)).toBe(`${userDataDir}/public/`)
  // Numbers sort by value and case is ignored: 1, 2, 10. A leading backslash is accepted as well.
  expect(await listAssetDirectory('\\app-icons')).toEqual({ success: true, files: ['a1.png', 'A2.png', 'a10.png'] })
  for (const folder of ['../', 'app-icons/../../recordings']) {
    expect(await listAssetDirectory(folder)).toEqual({ success: false, error: 'Invalid asset directory' })
  }
  expect(await listAssetDirectory('missing')).toMatchObject({ success: false })

  const diary = join(outside, 'diary.txt')
  await writeFile(diary, 'private')
  await symlink(diary, join(userDataDir, 'link.txt'))
  expect((await readLocalFile(join(userDataDir, 'public/app-icons/a1.png'))).data!.toString()).toBe('a1.png')
  expect(await readLocalFile(userDataDir)).toEqual({ success: false, error: 'Path is not a readable file' })
  // The link lies in the user-data folder, yet it is refused like its target, and the message
  // names the real path for both.
  for (const path of [diary, join(userDataDir, 'link.txt')]) {
    expect(await readLocalFile(path)).toEqual({ success: false, error: `Pages may not read this file: ${diary}` })
  }
  // Once the host has approved the path, the same file can be read, though its folder is still
  // closed to pages.
  approveMediaPath(diary)
  expect(await readLocalFile(diary)).toMatchObject({ success: true })

  const film = join(outside, 'film.mp4')
  const [link, own] = ['link.mp4', 'own.mp4'].map((name) => join(userDataDir, 'recordings', name))
  await mkdir(join(userDataDir, 'recordings'))
  for (const path of [film, own]) await writeFile(path, 'film')
  await symlink(film, link)
  // The link passes by its own place among the recordings but fails by its real path outside, so
  // it gets null just like the film it leads to.
  expect(await Promise.all([own, link, film].map(approveMediaFile))).toEqual([own, null, null])

  // Sign-ins and the engine's profile lie in the same folder as the recordings' one.
  for (const name of ['wrenlow-auth.json', 'engine/Default/Cookies']) {
    const secret = join(userDataDir, name)
    await mkdir(dirname(secret), { recursive: true })
    await writeFile(secret, 'secret')
    expect(await readLocalFile(secret)).toMatchObject({ success: false })
  }
})

test("a project from before the application's folders moved finds what it names there", async () => {
  const names = ['narrations/narration-1700000000000.wav', 'avatars/avatar-1.webm', 'extensions/coast/sea.mp4']
  // An SVG is not among the approved media types, so this one is fetched with `readLocalFile`
  // further down.
  const dunes = 'public/builtin-extensions/browser-window/dunes.svg'
  for (const name of [...names, dunes]) {
    await mkdir(dirname(join(userDataDir, name)), { recursive: true })
    await writeFile(join(userDataDir, name), name)
  }
  const earlier = (name: string) => join('/home/earlier/Tavrix', name)
  // The part after the last `/narrations/`, `/avatars/` or `/extensions/` is looked up in today's
  // folder of that name. So `/home/earlier/Tavrix/avatars/avatar-1.webm` leads to
  // `avatars/avatar-1.webm` in the user-data folder.
  expect(await Promise.all(names.map((name) => approveMediaFile(earlier(name))))).toEqual(names.map((name) => join(userDataDir, name)))
  expect((await readLocalFile(`file://${earlier(dunes)}`)).data?.toString()).toBe(dunes)
  // A file of this name does exist among the narrations, but the path has no folder that the
  // application knows, so the name alone finds nothing.
  expect(await approveMediaFile(earlier('Music/narration-1700000000000.wav'))).toBeNull()
})
