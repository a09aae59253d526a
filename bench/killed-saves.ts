// Kills a host at random moments while it saves a project, and checks each time that the file opens.
// npx tsx bench/killed-saves.ts [times]

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

const times = Number(process.argv[2] ?? 200)
const userDataDir = mkdtempSync(join(tmpdir(), 'tavrix-saves-'))
const projects = join(userDataDir, 'recordings', 'Projects')
const saver = resolve(import.meta.dirname, '../testing/endless-saves.ts')
let cutWrites = 0
let leftovers = 0

for (let time = 1; time <= times; time++) {
  // tsx is loaded into Node itself, so SIGKILL hits the process that saves and not a launcher
  // around it.
  const host = spawn(process.execPath, ['--import', 'tsx', saver], {
    env: { ...process.env, TAVRIX_USER_DATA_DIR: userDataDir },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // The first output shows that the saver runs; the kill then follows after a random wait of up to
  // 60 ms.
  await once(host.stdout, 'data')
  await wait(Math.random() * 60)
  host.kill('SIGKILL')
  // The host must be gone before its files are read, or it could still be writing them.
  await once(host, 'exit')
  for (const path of [join(projects, 'Project.tavrix'), join(userDataDir, 'take.mp4.project.json'), join(userDataDir, 'recent-projects.json')]) {
    // A file cut short already throws here; the check below also wants a field end or paths.
    const content = JSON.parse(readFileSync(path, 'utf8'))
    if (!content.end && !content.paths) throw new Error(`${path} is not whole after kill ${time}`)
  }
  const temporary = readdirSync(projects).filter((name) => name.endsWith('.tmp')).length
  // The folder is the same for all rounds, so only a rise counts: from 3 to 4 temporary files is
  // one write cut off.
  if (temporary > leftovers) cutWrites++
  leftovers = temporary
}
console.log(`${times} kills, every file opened; ${cutWrites} kills came in the middle of a write to the project`)
rmSync(userDataDir, { recursive: true, force: true })
