// Everything that must hold: types, lint rules and all tests, on a machine that this sets up first. With "--quick" only
// what needs no browser and no window.
import { setUp, stopWith } from './set-up.mjs'
import { endRuns, runWatched } from './watched-run.mjs'

/** No single test takes as long on the slowest machine. */
const SILENCE_MS = 15 * 60_000
const isQuick = process.argv.includes('--quick')
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => void endRuns().then(() => process.exit(1)))

async function run(name, args, options) {
  const startedMs = Date.now()
  const code = await runWatched(args, { silenceMs: SILENCE_MS, ...options })
  if (code === null) console.log(`Nothing has finished for ${SILENCE_MS / 60_000} minutes. What was still running has been ended.`)
  console.log(`${code === 0 ? 'ok    ' : 'FAILED'}  ${name} (${Math.round((Date.now() - startedMs) / 1000)} s)`)
  return code === 0
}

/** A check without counted parts of its own is one test. Its output comes in one piece, as others run beside it. */
async function check(name, args) {
  const output = []
  const passed = await run(name, args, { stdio: 'pipe', onOutput: (chunk) => output.push(chunk) })
  if (!passed) process.stdout.write(Buffer.concat(output))
  return { passed: Number(passed), failed: Number(!passed), skipped: 0 }
}

async function tests(name, project) {
  let counts = { passed: 0, failed: 0, skipped: 0 }
  const succeeded = await run(name, ['node_modules/vitest/vitest.mjs', 'run', `--project=${project}`, '--reporter=./scripts/test-reporter.mjs'], {
    onMessage: (message) => { counts = message },
  })
  // A file that does not load, or an error outside any test, fails the run without a failed test.
  if (!succeeded && counts.failed === 0) counts.failed = 1
  if (succeeded && counts.passed === 0) {
    console.log(`No test ran in "${name}".`)
    counts.failed = 1
  }
  return counts
}

await setUp({ forTests: !isQuick, builds: !isQuick }).catch(stopWith)

const results = await Promise.all([
  check('types', ['node_modules/typescript/bin/tsc', '-b', '.', 'pages', 'pages/model', 'host']),
  check('lint', ['node_modules/eslint/bin/eslint.js', '.']),
])
// Recordings, media and real windows keep time, so each group has the machine to itself.
results.push(await tests('unit tests', 'unit'))
if (!isQuick) {
  results.push(await tests('browser tests', 'browser'))
  results.push(await tests('application tests', 'e2e'))
}

const sum = (key) => results.reduce((total, counts) => total + counts[key], 0)
const skipped = sum('skipped')
console.log(`\n${sum('passed')} passed, ${sum('failed')} failed${skipped ? `, ${skipped} skipped` : ''}`)
process.exitCode = sum('failed') ? 1 : 0
