import { userDataDir } from '../../testing/own-user-data'
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { filesInWork, isInWork } from './files-in-work'

const film = join(userDataDir, 'recording-1798838631903.mp4')
const mark = `${film}.unfinished`

test('a file is in work as long as the process lives that marked it, in whichever Tavrix and on whichever machine', async () => {
  writeFileSync(film, 'film')
  expect(await isInWork(film)).toBe(false)
  filesInWork.add(film)
  const own = JSON.parse(readFileSync(mark, 'utf8'))
  expect(await isInWork(film)).toBe(true)
  filesInWork.delete(film)
  expect(existsSync(mark)).toBe(false)

  const other = spawn('sleep', ['600'])
  try {
    const hours = (count: number) => new Date(Date.now() - count * 3_600_000)
    const started = readFileSync(`/proc/${other.pid}/stat`, 'utf8').split(') ')[1].split(' ')[19]
    const ended = spawnSync('true').pid
    for (const [who, content, changed, expected] of [
      ['another Tavrix', { ...own, process: other.pid, started }, hours(9), true],
      ['one that was killed', { ...own, process: ended }, hours(0), false],
      ['one whose number another program has now', { ...own, process: other.pid, started: '1' }, hours(0), false],
      ['an earlier run with the number of this one', { ...own, started: '1' }, hours(0), false],
      ['another machine', { ...own, machine: 'another', process: ended }, hours(1), true],
      ['another machine, given up', { ...own, machine: 'another', process: other.pid }, hours(9), false],
      ['an earlier version', null, hours(0), false],
    ] as const) {
      writeFileSync(mark, content ? JSON.stringify(content) : '')
      utimesSync(film, changed, changed)
      expect(await isInWork(film), who).toBe(expected)
    }
  } finally {
    other.kill()
  }
})
