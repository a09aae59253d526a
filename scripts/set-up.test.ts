import { expect, test } from 'vitest'
// @ts-expect-error Plain JavaScript: it runs before any package is there.
import { describeLoad } from './debian-packages.mjs'
// @ts-expect-error The same.
import { findMissingPackages } from './node-packages.mjs'
// @ts-expect-error The same.
import { fitsRange } from './node-version.mjs'
import { engines } from '../package.json'

test.each([
  ['18.20.4', false], ['20.18.3', false], ['20.19.0', true], ['20.20.2', true], ['21.7.3', false],
  ['22.11.0', false], ['22.12.0', true], ['24.0.1', true],
])('Node.js %s can build: %s', (version, can) => {
  expect(fitsRange(version, engines.node)).toBe(can)
})

test('a tree of packages is whole with those that npm calls optional but this system needs', () => {
  const machine = { os: 'linux', cpu: 'x64', libc: 'glibc' }
  const native = (cpu: string, libc: string) => ({ version: '1.0.0', optional: true, os: ['linux'], cpu: [cpu], libc: [libc] })
  const wanted = {
    '': { version: '0.1.0' },
    'node_modules/react': { version: '19.0.0' },
    'node_modules/@builder/linux-x64-gnu': native('x64', 'glibc'),
    'node_modules/@builder/linux-x64-musl': native('x64', 'musl'),
    'node_modules/@builder/linux-arm64-gnu': native('arm64', 'glibc'),
    'node_modules/mouse-hook': { version: '2.0.0', optional: true },
  }
  const whole = { 'node_modules/react': { version: '19.0.0' }, 'node_modules/@builder/linux-x64-gnu': { version: '1.0.0' } }
  expect(findMissingPackages(wanted, whole, machine)).toEqual([])
  expect(findMissingPackages(wanted, { 'node_modules/react': { version: '18.0.0' } }, machine)).toEqual(['react', '@builder/linux-x64-gnu'])
})

test.each([
  ['Need to get 340 MB of archives.', '340 MB to load: about 3 to 7 minutes.'],
  ['Need to get 1,204 kB/1,250 MB of archives.', '1250 MB to load: about 9 to 25 minutes.'],
  ['Need to get 90.1 kB of archives.', 'This takes a moment.'],
  ['', 'This takes a moment.'],
])('%s', (output, text) => {
  expect(describeLoad(output)).toBe(text)
})
