/*
 * Stops with a readable message when the running Node.js lies outside the range that package.json
 * gives under engines.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { projectDir } from './project.mjs'

const numbersOf = (version) => version.match(/\d+/g).map(Number)

function isAtLeast(version, least) {
  // The first place that differs decides: 22.3.0 against 22.12.0 compares 3 with 12 and fails,
  // while equal versions have no such place and pass.
  const place = least.findIndex((number, index) => number !== version[index])
  return place < 0 || version[place] > least[place]
}

/** For ranges such as "^20.19.0 || >=22.12.0". */
export function fitsRange(version, range) {
  return range.split('||').some((part) => {
    const [have, least] = [numbersOf(version), numbersOf(part)]
    // A caret also ties the major number, so 21.0.0 fits neither "^20.19.0" nor ">=22.12.0".
    return isAtLeast(have, least) && (!part.includes('^') || have[0] === least[0])
  })
}

export function checkNodeVersion() {
  const { engines } = JSON.parse(readFileSync(join(projectDir, 'package.json'), 'utf8'))
  if (fitsRange(process.versions.node, engines.node)) return
  const ranges = engines.node.split('||').map((part) => `${numbersOf(part).join('.')} or a later ${part.includes('^') ? numbersOf(part)[0] : 'version'}`)
  throw new Error(`This is Node.js ${process.versions.node}, which cannot build the application. It needs ${ranges.join(', or ')}.\nTo get one: https://nodejs.org/en/download`)
}
