import { spawn, spawnSync } from 'node:child_process'
import { closeSync, copyFileSync, mkdirSync, openSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { expect, onTestFinished } from 'vitest'
import { eventually } from './eventually'

/** A disk that is soon full, in place of a folder and until the running test has ended. False where this user may not mount one. */
export function mountSmallDisk(folder: string, size: string): boolean {
  mkdirSync(folder, { recursive: true })
  if (spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${size}`, 'tmpfs', folder]).status !== 0) return false
  // Goes also when the test has failed or run out of time, and files on it are still open.
  onTestFinished(() => void spawnSync('umount', ['-l', folder]))
  return true
}

function makeImage(image: string, mkfs: string): boolean {
  writeFileSync(image, '')
  truncateSync(image, 8 * 1024 * 1024)
  return spawnSync(mkfs, [image]).status === 0
}

function mountImage(image: string, folder: string, ways: string[][]): boolean {
  mkdirSync(folder, { recursive: true })
  const device = spawnSync('losetup', ['--find', '--show', image], { encoding: 'utf8' }).stdout?.trim()
  if (!device) return false
  onTestFinished(() => void spawnSync('losetup', ['--detach', device]))
  const isMounted = ways.some(([program, ...options]) => spawnSync(program, [...options, device, folder]).status === 0)
  if (isMounted) onTestFinished(() => void spawnSync('umount', ['-l', folder]))
  return isMounted
}

/** A disk as most external ones are, on which "film" and "Film" are one file. False where none can be made. */
export function mountDiskIgnoringCapitals(folder: string): boolean {
  const image = `${folder}.img`
  return makeImage(image, 'mkfs.exfat') && mountImage(image, folder, [['mount', '-t', 'exfat'], ['mount.exfat-fuse']])
}

/**
 * A disk to pull out in the middle of its writing: the answer is a function that shows in another folder what would be on it then.
 * Null where none can be made.
 */
export function mountDiskToPullOut(folder: string): ((then: string) => void) | null {
  const image = `${folder}.img`
  if (!makeImage(image, 'mkfs.ext4') || !mountImage(image, folder, [['mount']])) return null
  return (then) => {
    copyFileSync(image, `${then}.img`)
    if (!mountImage(`${then}.img`, then, [['mount']])) throw new Error('The disk cannot be put in again')
  }
}

/** A share in the network whose server has gone: whoever asks it anything waits. False where this user may not mount one. */
export function mountSilentShare(folder: string, kind = 'fuse'): boolean {
  let server: number
  try {
    server = openSync('/dev/fuse', 'r+')
  } catch {
    return false
  }
  onTestFinished(() => {
    // Lets go of all who wait.
    closeSync(server)
    spawnSync('umount', ['-l', folder])
  })
  const options = 'fd=3,rootmode=40000,user_id=0,group_id=0'
  return spawnSync('mount', ['-i', '-t', kind, '-o', options, 'nobody', folder], { stdio: ['ignore', 'ignore', 'ignore', server], timeout: 10_000 }).status === 0
}

/**
 * A folder that takes no more than so many bytes in a second, as over a slow connection. Held still it answers nothing, until it is let
 * go. Null where none can be made.
 */
export async function mountSlowFolder(folder: string, bytesPerSecond: number): Promise<{ hold(): void; letGo(): void } | null> {
  const behind = `${folder}, as it is`
  for (const each of [folder, behind]) mkdirSync(each, { recursive: true })
  const before = statSync(folder).dev
  const server = spawn('bindfs', ['-f', `--write-rate=${bytesPerSecond}`, behind, folder], { stdio: 'ignore' })
  const ended = new Promise<null>((resolve) => server.once('error', () => resolve(null)).once('exit', () => resolve(null)))
  onTestFinished(() => {
    server.kill('SIGKILL')
    spawnSync('umount', ['-l', folder])
  })
  const mounted = eventually(() => expect(statSync(folder).dev).not.toBe(before))
  return Promise.race([ended, mounted.then(() => ({ hold: () => void server.kill('SIGSTOP'), letGo: () => void server.kill('SIGCONT') }))])
}
