// Which programs compose films on this machine's graphics card, and whether the one for NVIDIA cards is offered and used.

import { existsSync } from 'node:fs'
import type { NativeExportCapabilities, StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import { isRecord } from '../../../pages/model/values'
import { getBundledBinPath, resolveAppPath } from '../../media/native-programs'
import { getDesktop } from '../../running-desktop'

const NVIDIA_VENDOR_ID = 0x10de
const DEFAULT_STALL_LIMIT_MS = 120_000
const SHORTEST_STALL_LIMIT_MS = 10_000
/**
 * Node keeps a timer delay in a signed 32-bit number and fires after 1 ms when it does not fit, so
 * a limit this long would stop a compositor at once.
 */
const LONGEST_TIMER_MS = 2 ** 31

const isOnWindows = () => process.platform === 'win32'
/** "1" forces the CUDA compositor, "0" forbids it. */
const cudaSwitch = () => process.env.TAVRIX_EXPERIMENTAL_NVIDIA_CUDA_EXPORT

/**
 * The path named in the environment is tried first, but if nothing exists there the search goes on
 * through the list. An unset or empty name is left out. Off Windows the answer is null without a
 * look at the disk.
 */
function firstOf(named: string | undefined, paths: string[]): string | null {
  if (!isOnWindows()) return null
  return [...(named ? [named] : []), ...paths].find(existsSync) ?? null
}

/** Looked for only where the application itself lies: what stands in another folder is no program of ours. */
export const findWindowsGpuExporter = () => firstOf(process.env.TAVRIX_WINDOWS_GPU_EXPORT_EXE, [
  ...['tavrix-gpu-export.exe', 'gpu-export-probe.exe'].flatMap((name) => [
    getBundledBinPath(name),
    resolveAppPath('.tmp', 'gpu-export-probe-build', 'Release', name),
    resolveAppPath('native', 'gpu-export-probe', 'build', 'Release', name),
  ]),
])

export const findCudaCompositorScript = () => firstOf(process.env.TAVRIX_NVIDIA_CUDA_EXPORT_SCRIPT, [
  resolveAppPath('native', 'nvidia-cuda-compositor', 'run-mp4-pipeline.mjs'),
  resolveAppPath('.tmp', 'nvdec-nvenc-probe', 'run-mp4-pipeline.mjs'),
])

/**
 * The vendor id may come as a number or as text: " 0x10DE " becomes 4318, the same as the
 * constant. Text without the 0x, such as "10de", gives NaN, and then the vendor or device name has
 * to hold the word.
 */
function isNvidia(device: unknown): boolean {
  if (!isRecord(device)) return false
  const { vendorId, vendorString, deviceString } = device
  const id = typeof vendorId === 'string' ? Number(vendorId.trim().toLowerCase()) : vendorId
  return id === NVIDIA_VENDOR_ID || [vendorString, deviceString].some((text) => typeof text === 'string' && /\bnvidia\b/i.test(text))
}

/** Null when the machine does not tell. */
export async function detectNvidiaGpu(): Promise<boolean | null> {
  try {
    const { info } = await getDesktop().describeGraphics()
    const devices = isRecord(info) ? info.devices : null
    // An answer without a device list counts as false, just like a list without such a card. Null
    // comes only from the catch below, and the callers treat the two differently.
    return Array.isArray(devices) && devices.some(isNvidia)
  } catch (error) {
    console.warn('[native-static-layout-export] Unable to inspect GPU info before NVIDIA CUDA export; letting the helper decide', error)
    return null
  }
}

export async function readNativeExportCapabilities(): Promise<NativeExportCapabilities> {
  const [explicitEnabled, explicitDisabled] = [cudaSwitch() === '1', cudaSwitch() === '0']
  // With the variable unset both switches are false, so on Windows the user still has to opt in.
  const switches = { explicitEnabled, explicitDisabled, userOptInRequired: !isOnWindows() || !explicitEnabled }
  if (!isOnWindows()) {
    return { platform: process.platform, nvidiaCuda: { available: false, skipReason: 'not-windows', hasNvidiaGpu: null, hasWrapper: false, ...switches } }
  }
  const hasWrapper = findCudaCompositorScript() !== null
  const hasNvidiaGpu = await detectNvidiaGpu()
  // The first reason that holds wins, so "0" hides a missing script. A failed probe (null) makes
  // the compositor unavailable here, while getCudaCandidateSkipReason lets a film go on with the
  // same null.
  const skipReason = explicitDisabled ? 'env-disabled'
    : !hasWrapper ? 'cuda-wrapper-unavailable'
    : hasNvidiaGpu === false ? 'nvidia-gpu-unavailable'
    : hasNvidiaGpu === null ? 'nvidia-gpu-probe-unavailable' : null
  return { platform: process.platform, nvidiaCuda: { available: skipReason === null, skipReason, hasNvidiaGpu, hasWrapper, ...switches } }
}

type GpuRequest = Pick<StaticLayoutExportRequest, 'experimentalWindowsGpuCompositor' | 'experimentalNvidiaCudaExport' | 'audioOptions'>

export const isGpuCompositorEnabled = ({ experimentalWindowsGpuCompositor }: GpuRequest) => experimentalWindowsGpuCompositor === true && isOnWindows()

/**
 * The page's wish counts unless the variable is "0". With "1" set, isCudaAskedFor is true even for
 * a request that does not wish it.
 */
const hasOptedIn = ({ experimentalNvidiaCudaExport }: GpuRequest) => experimentalNvidiaCudaExport === true && cudaSwitch() !== '0'
export const isCudaAskedFor = (request: GpuRequest) => cudaSwitch() === '1' || hasOptedIn(request)
const audioModeOf = ({ audioOptions }: GpuRequest) => audioOptions?.audioMode ?? 'none'
const isForcedVideoOnly = () => process.env.TAVRIX_NVIDIA_CUDA_FORCE_VIDEO_ONLY === '1'

/** Whether the sound is left to the host, whatever the CUDA compositor could take over. */
export const isCudaVideoOnly = (request: GpuRequest) =>
  audioModeOf(request) !== 'none' && (isForcedVideoOnly() || (hasOptedIn(request) && cudaSwitch() !== '1'))

/** Null when the CUDA compositor is to make this film. */
export async function getCudaCandidateSkipReason(request: GpuRequest): Promise<string | null> {
  if (!isOnWindows()) return 'not-windows'
  if (!isCudaAskedFor(request)) return 'env-disabled'
  if (request.experimentalWindowsGpuCompositor !== true) return 'windows-gpu-compositor-disabled'
  // These checks belong to the request's own wish. A compositor asked for by "1" alone passes them
  // by, and a missing script is then not reported here.
  if (hasOptedIn(request)) {
    if (!findCudaCompositorScript()) return 'cuda-wrapper-unavailable'
    // Only a definite no stops the film; null goes on.
    if ((await detectNvidiaGpu()) === false) return 'nvidia-gpu-unavailable'
  }
  // Sound is no obstacle when the host adds it. An opted-in request with "copy-source" and the
  // variable unset is video only, so it passes. With "1" and no opt-in the same sound gives
  // "audio-mode:copy-source", unless one of the two audio variables is set.
  const mayHaveSound = process.env.TAVRIX_NVIDIA_CUDA_ALLOW_AUDIO_EXPORT === '1' || isCudaVideoOnly(request)
  return audioModeOf(request) === 'none' || mayHaveSound ? null : `audio-mode:${audioModeOf(request)}`
}

/** How long a compositor may stand still; null for as long as it likes. */
function stallLimit(setting = ''): number | null {
  if (/^\s*(0|off)\s*$/i.test(setting)) return null
  const limitMs = Number(setting)
  // An empty setting becomes 0 and a word becomes NaN, and both fail the comparison and give
  // 120000. "5000" is raised to 10000, "45000" stays, and "3000000000" is too long for a timer and
  // gives 120000 too.
  return limitMs > 0 && limitMs < LONGEST_TIMER_MS ? Math.max(SHORTEST_STALL_LIMIT_MS, Math.round(limitMs)) : DEFAULT_STALL_LIMIT_MS
}

export const windowsStallLimitMs = () => stallLimit(process.env.TAVRIX_NATIVE_GPU_STALL_TIMEOUT_MS)
export const cudaStallLimitMs = () => stallLimit(process.env.TAVRIX_NVIDIA_CUDA_AUTO_STALL_TIMEOUT_MS)
