/*
 * Starts a copy of the release launcher with a link, beside a small shell script named node, and
 * expects that link only in the environment, neither in the launcher's own command line nor in the
 * arguments for node.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, copyFileSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

test('an installed release shows the link that it was started with in no list of processes', () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tavrix-test-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const launcher = join(folder, 'tavrix')
  copyFileSync(join(import.meta.dirname, 'release', 'tavrix'), launcher)
  const node = join(folder, 'node')
  // NUL bytes part the arguments in cmdline; turned into spaces, they leave the blank that ends
  // the expected first line.
  writeFileSync(node, '#!/bin/sh\ntr "\\0" " " < /proc/$PPID/cmdline; echo; echo "$@"; printenv TAVRIX_LINK')
  chmodSync(node, 0o755)
  const link = 'tavrix://auth?token=secret&userId=a b'
  const [shell, program, handedOver] = execFileSync(launcher, [link], { encoding: 'utf8' }).split('\n')
  expect([shell, program, handedOver]).toEqual([`/bin/sh ${launcher} `, join(folder, 'start.mjs'), link])
})
