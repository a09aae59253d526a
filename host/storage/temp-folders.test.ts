import { userDataDir } from '../../testing/own-user-data'
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { mountSmallDisk } from '../../testing/small-disk'
import { makeTempFolder, removeFolder, removeLeftoverTempFolders } from './temp-folders'

const system = vi.hoisted(() => ({ temporary: '' }))
vi.mock('node:os', async (original) => {
  const os = await original<typeof import('node:os')>()
  return { ...os, tmpdir: () => process.env.TMPDIR || system.temporary || os.tmpdir() }
})

afterAll(() => void vi.unstubAllEnvs())

test('temporary files lie on a disk, unless the user has named a folder, and stay where they began', async ({ skip }) => {
  const inMemory = join(userDataDir, 'in memory')
  system.temporary = inMemory
  if (!mountSmallDisk(inMemory, '1m')) return skip()
  for (const name of ['TMPDIR', 'TMP', 'TEMP']) vi.stubEnv(name, undefined)
  const onDisk = await makeTempFolder('test')
  expect(dirname(onDisk)).toBe('/var/tmp')
  execFileSync('mount', ['-o', 'remount,size=900g', inMemory])
  const second = await makeTempFolder('test')
  expect(dirname(second)).toBe('/var/tmp')
  await removeFolder(second)

  // Of an application that has ended.
  writeFileSync(join(onDisk, 'owner'), '99999999')
  await removeLeftoverTempFolders()
  expect(existsSync(onDisk)).toBe(false)

  vi.stubEnv('TMPDIR', userDataDir)
  const named = await makeTempFolder('test')
  expect(dirname(named)).toBe(userDataDir)
})

test('what an application that was killed has left goes, although another program has its process number by now', async () => {
  vi.stubEnv('TMPDIR', userDataDir)
  const [own, left] = [await makeTempFolder('test'), await makeTempFolder('test')]
  const mark = JSON.parse(readFileSync(join(left, 'owner'), 'utf8'))
  writeFileSync(join(left, 'owner'), JSON.stringify({ ...mark, started: '1' }))
  await removeLeftoverTempFolders()
  expect([own, left].map(existsSync)).toEqual([true, false])
})
