import { spawnSync } from 'node:child_process'
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { onTestFinished } from 'vitest'

/** A disk that is soon full, in place of a folder and until the running test has ended. False where this user may not mount one. */
export function mountSmallDisk(folder: string, size: string): boolean {
  mkdirSync(folder, { recursive: true })
  if (spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${size}`, 'tmpfs', folder]).status !== 0) return false
  // Goes also when the test has failed or run out of time, and files on it are still open.
  onTestFinished(() => void spawnSync('umount', ['-l', folder]))
  return true
}

/** A disk as most external ones are, on which "film" and "Film" are one file. False where none can be made. */
export function mountDiskIgnoringCapitals(folder: string): boolean {
  const image = `${folder}.img`
  mkdirSync(folder, { recursive: true })
  writeFileSync(image, '')
  truncateSync(image, 8 * 1024 * 1024)
  if (spawnSync('mkfs.exfat', [image]).status !== 0) return false
  const device = spawnSync('losetup', ['--find', '--show', image], { encoding: 'utf8' }).stdout?.trim()
  if (!device) return false
  onTestFinished(() => void spawnSync('losetup', ['--detach', device]))
  const isMounted = [['mount', '-t', 'exfat'], ['mount.exfat-fuse']].some(([program, ...options]) => spawnSync(program, [...options, device, folder]).status === 0)
  if (isMounted) onTestFinished(() => void spawnSync('umount', ['-l', folder]))
  return isMounted
}
