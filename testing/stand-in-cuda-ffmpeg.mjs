#!/usr/bin/env node
// Stands before the real FFmpeg on the path, under its name, and gives it the NVIDIA card that this machine lacks: what is
// asked of the card is done by the processor. Names in the output's path make it misbehave: "lacks-memory", "slow-source".

import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { basename, delimiter, dirname, join } from 'node:path'

const ownFolder = dirname(process.argv[1])
const ffmpeg = process.env.PATH.split(delimiter).filter((folder) => folder !== ownFolder).map((folder) => join(folder, 'ffmpeg')).find(existsSync)

const output = process.argv.at(-1)
const isForCard = process.argv.includes('h264_nvenc')
const slowStages = { source: 'source-proxy.mp4', webcam: 'webcam-proxy.mp4', sound: '-final.mp4' }
const stage = slowStages[/slow-(\w+)/.exec(output)?.[1]]
if (stage && output.endsWith(stage)) await new Promise((resolve) => setTimeout(resolve, 600_000))
if (isForCard && output.includes('lacks-memory') && !basename(output).startsWith('chunk-')) {
  console.error('[h264_nvenc] cuMemAlloc failed -> CUDA_ERROR_OUT_OF_MEMORY: out of memory')
  process.exit(1)
}

const onlyOfCards = new Set(['-hwaccel', '-hwaccel_output_format', '-init_hw_device', ...(isForCard ? ['-preset', '-tune', '-rc', '-multipass', '-rc-lookahead', '-surfaces'] : [])])
const args = []
for (let index = 2; index < process.argv.length; index++) {
  const arg = process.argv[index]
  if (onlyOfCards.has(arg)) index++
  else if (arg === 'h264_nvenc') args.push('libx264', '-preset', 'ultrafast')
  else args.push(arg
    .replace(/scale_cuda=w=(\d+):h=(\d+):format=nv12(:passthrough=0)?/g, 'scale=$1:$2,format=nv12')
    // FFmpeg 7.1 lays pictures of the card's form over each other in wrong colours.
    .replaceAll('format=nv12', 'format=yuv420p').replaceAll(',hwupload_cuda', '').replaceAll('hwdownload,', '').replaceAll('overlay_cuda=', 'overlay='))
}
const child = spawn(ffmpeg, args, { stdio: 'inherit' })
child.on('close', (code) => process.exit(code ?? 1))
