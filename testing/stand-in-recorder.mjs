#!/usr/bin/env node
// Stands in for the capture programs of macOS and Windows in tests: understands the same words and writes a real film, all of it at its end.
// `microphoneLabel` or, on Windows, `micDeviceName` chooses how it misbehaves.

import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, renameSync } from 'node:fs'
import { createInterface } from 'node:readline'

const order = JSON.parse(process.argv[2])
/**
 * An empty `microphoneLabel` still wins over `micDeviceName`, because `??` passes on only null and
 * undefined.
 */
const fault = order.microphoneLabel ?? order.micDeviceName ?? ''
/**
 * Resolves once the text is handed over, so awaiting it before `process.exit` keeps the last lines
 * from being lost in a pipe.
 */
const say = (text) => new Promise((resolve) => process.stdout.write(text, resolve))
const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))

if (fault === 'denied') {
  console.error('Error: The user declined TCCs for application')
  process.exit(1)
}
if (fault === 'no microphone') await say('MICROPHONE_CAPTURE_UNAVAILABLE\nWARNING: Failed to initialize WASAPI mic capture\n')
if (fault === 'silent') console.error('Recording started')

/**
 * Blocks until FFmpeg has written one second of test picture, 30 frames without sound; a failing
 * FFmpeg throws here.
 */
const writeFilm = () => execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', 'testsrc=size=320x240:rate=30:duration=1',
  '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', order.outputPath])
if (fault !== 'silent') {
  // The message comes in two pieces 100 ms apart, so a reader that searches each piece by itself
  // finds no "Recording started".
  await say('Recording sta')
  await pause(100)
  await say('rted\n')
}

const broken = { 'window closes': 'WINDOW_UNAVAILABLE', 'disk full': 'ENOSPC: no space left on device, write' }[fault]
if (broken) {
  writeFilm()
  await say(`one\ntwo\nthree\nfour\nfive\n${broken}\n`)
  process.exit(1)
}

// Ends at "stop" or when the input closes; either way the film is still written.
for await (const line of createInterface({ input: process.stdin })) {
  await say(`heard ${line}\n`)
  if (line === 'stop') break
}
// About eleven and a half days, and still below the 2^31 - 1 ms above which a timer fires at once.
if (fault === 'deaf') await pause(1e9)
if (fault === 'slow disk') {
  while (!existsSync(`${order.outputPath}.taken`)) await say('Still to write: 7\n').then(() => pause(50))
}
writeFilm()
const track = order.systemAudioOutputPath ?? order.audioOutputPath
if (track) copyFileSync(order.outputPath, track)
if (fault === 'other path') {
  // For example, "take.mp4" becomes "take-other.mp4".
  const path = order.outputPath.replace('.mp4', '-other.mp4')
  renameSync(order.outputPath, path)
  await say(`Recording stopped. Output path: ${path}\n`)
  await say('Recording stopped. Output path: /nowhere.mp4\n')
  process.exit(3)
}
if (fault !== 'no report') await say(`Recording stopped. Output path: ${order.outputPath}\n`)
process.exit(0)
