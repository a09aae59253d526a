// Everything that must hold: types, lint rules and all tests, on a machine that this sets up first. With "--quick" only
// what needs no browser and no window.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { projectDir } from './project.mjs'
import { setUp, stopWith } from './set-up.mjs'

const TIME_LIMIT_MS = 25 * 60_000
const isQuick = process.argv.includes('--quick')
// Reports, and all that the tests, their browsers and the engine write for the moment.
const temporary = mkdtempSync(join(tmpdir(), 'tavrix-test-'))
process.on('exit', () => {
  try {
    rmSync(temporary, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  } catch (error) {
    // An engine that is still ending writes on for a moment. That says nothing about the tests.
    console.warn(`Temporary files are left: ${error.message}`)
  }
})

function run(name, args, { shown = false } = {}) {
  const started = Date.now()
  return new Promise((resolve) => {
    const output = []
    const child = spawn(process.execPath, args, {
      cwd: projectDir,
      stdio: ['ignore', shown ? 'inherit' : 'pipe', shown ? 'inherit' : 'pipe'],
      env: { ...process.env, NODE_ENV: 'test', TMPDIR: temporary, VITE_CONFIG_NATIVE_IGNORE_WARNING: 'true' },
      timeout: TIME_LIMIT_MS,
      killSignal: 'SIGKILL',
    })
    for (const stream of [child.stdout, child.stderr]) stream?.on('data', (chunk) => output.push(chunk))
    child.on('close', (code) => {
      if (code !== 0) process.stdout.write(Buffer.concat(output))
      console.log(`${code === 0 ? 'ok    ' : 'FAILED'}  ${name} (${Math.round((Date.now() - started) / 1000)} s)`)
      resolve(code === 0)
    })
  })
}

/** A check without counted parts of its own is one test. */
async function check(name, args) {
  const passed = await run(name, args)
  return { passed: Number(passed), failed: Number(!passed), skipped: 0 }
}

async function tests(name, projects, options) {
  const report = join(temporary, `${name.replaceAll(' ', '-')}.json`)
  const succeeded = await run(name, [
    'node_modules/vitest/vitest.mjs', 'run', ...projects.map((project) => `--project=${project}`),
    '--reporter=default', '--reporter=json', `--outputFile.json=${report}`,
  ], options)
  let counts = { passed: 0, failed: 0, skipped: 0 }
  try {
    const { numPassedTests, numFailedTests, numPendingTests, numTodoTests } = JSON.parse(readFileSync(report, 'utf8'))
    counts = { passed: numPassedTests, failed: numFailedTests, skipped: numPendingTests + numTodoTests }
  } catch {
    // The run ended before it could report, which the exit code says as well.
  }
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
results.push(await tests('unit tests', ['unit']))
if (!isQuick) {
  results.push(await tests('browser tests', ['browser'], { shown: true }))
  results.push(await tests('application tests', ['e2e'], { shown: true }))
}

const sum = (key) => results.reduce((total, counts) => total + counts[key], 0)
const skipped = sum('skipped')
console.log(`\n${sum('passed')} passed, ${sum('failed')} failed${skipped ? `, ${skipped} skipped` : ''}`)
process.exitCode = sum('failed') ? 1 : 0
