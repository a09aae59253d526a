// What an installed release starts with: its first start names the Debian packages that are missing. Then the application runs.
import { spawnSync } from 'node:child_process'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describeMissing, missingPrograms, wantedPrograms } from './debian-packages.mjs'

// Earlier versions ask so before they give way to this one: later ones must go on answering it.
if (process.argv[2] === '--needs') {
  const needed = missingPrograms(wantedPrograms({ forTests: false })).filter((row) => row.needed)
  if (needed.length > 0) console.log(describeMissing(needed))
  process.exit(needed.length > 0 ? 1 : 0)
}

const told = join(import.meta.dirname, '.told-needs')
const missing = existsSync(told) ? [] : missingPrograms(wantedPrograms({ forTests: false }))
if (missing.length > 0) {
  const text = describeMissing(missing)
  console.log(text)
  if (missing.some((row) => row.needed)) {
    const sentence = `Tavrix cannot start yet. ${text}`
    // Who starts it from a menu sees no terminal.
    if (!process.stdout.isTTY) {
      [['zenity', '--error', '--no-markup', `--text=${sentence}`], ['kdialog', '--error', sentence], ['xmessage', sentence]]
        .some(([program, ...args]) => !spawnSync(program, args, { stdio: 'ignore' }).error)
    }
    process.exit(1)
  }
}
if (!existsSync(told)) {
  try {
    writeFileSync(told, '')
  } catch {
    // A folder that others install into: the next start looks again.
  }
}
await import('./dist-host/main.js')
