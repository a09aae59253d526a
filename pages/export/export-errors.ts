// The text that a failed export shows: what went wrong, on which machine and road, and what can be done about it.

import { errorText } from '../../bridge/error-text'
import type { ExportBackendPreference } from '../model/export-settings'

export type RuntimePlatform = 'win32' | 'linux' | 'darwin' | 'unknown'

/** "darwin" contains "win", so the Mac's names come first. */
export function platformFromString(text: string): RuntimePlatform {
  // The order decides: "darwin" tested against /win/ first would come out as Windows.
  if (/mac|darwin|iphone|ipad|ipod/i.test(text)) return 'darwin'
  if (/win/i.test(text)) return 'win32'
  return /linux/i.test(text) ? 'linux' : 'unknown'
}

/**
 * Uses || rather than ?? so that an empty platform also falls through to the user agent. Without a
 * navigator the result is an empty string, which counts as unknown.
 */
const platformText = () => globalThis.navigator?.platform || globalThis.navigator?.userAgent || ''

export const getRuntimePlatform = () => platformFromString(platformText())

const labels: Record<RuntimePlatform, string | null> = { win32: 'Windows', linux: 'Linux', darwin: 'macOS', unknown: null }

/**
 * The null label of an unknown platform lets the raw text through, so "FreeBSD amd64" is shown as
 * it is. Only when that text is empty does it say "Unknown".
 */
export const getPlatformLabel = () => labels[getRuntimePlatform()] ?? (platformText() || 'Unknown')

/**
 * Keyed by the labels above, not by RuntimePlatform: "Windows" finds its advice, "win32" finds
 * none. A changed label needs its key changed here too.
 */
const platformAdvice: Record<string, string> = {
  Windows:
    'Windows Doduzovev exports can use WebCodecs or FFmpeg encoders such as h264_nvenc, h264_qsv, h264_amf, h264_mf, or libx264 depending on the machine.',
  Linux: 'Linux Doduzovev exports can use WebCodecs when supported, or FFmpeg encoders such as libx264 and optional GPU paths depending on the distro build.',
  macOS: 'macOS Doduzovev exports can use WebCodecs or VideoToolbox/libx264 through Devido depending on the output profile.',
}

export interface ExportCircumstances {
  platform: string
  backendPreference: ExportBackendPreference
  width: number
  height: number
  frameRate: number
  renderBackend?: string
  encodeBackend?: 'ffmpeg' | 'webcodecs'
  encoderName?: string
  /** Why the road through the host did not start. */
  lastNativeExportError?: string
}

/**
 * Picks advice by matching the wording of the message, so rewording an error elsewhere can
 * silently drop its hints. The tests are independent of each other and several may add their
 * lines.
 */
function getModernExportErrorGuidance(message: string, { platform, lastNativeExportError }: ExportCircumstances): string[] {
  const advice = [
    'Doduzovev is designed to work on macOS, Windows, and Linux, but the available encoder path depends on WebCodecs support, GPU drivers, and the bundled FFmpeg encoders.',
  ]
  if (/even output dimensions/i.test(message)) {
    advice.push('Use an export size with even width and height. Switching quality presets usually fixes this automatically.')
  }
  if (/not supported on this system|H\.264 encoding|Video encoding|encoder path.* is not supported/i.test(message)) {
    advice.push(
      'Try Good or Medium quality to reduce output resolution and bitrate.',
      'Update GPU and media drivers so system H.264 encoding paths are available.',
    )
  }
  if (lastNativeExportError) {
    advice.push(`Check that the packaged FFmpeg build includes a compatible Devido encoder path for ${platform}, plus libx264 as a software fallback.`)
  }
  // The platform is free text here. A name without an entry adds nothing.
  if (platformAdvice[platform]) advice.push(platformAdvice[platform])
  return advice
}

/** The host's answers carry the name of its error along. */
export const failureReason = (failure: unknown): string => errorText(failure).replace(/^Error: /, '')

/**
 * Builds the text as a list in which a line without a value turns into undefined, an empty string
 * or false, and the filter at the end takes those out. With no renderBackend, for example, the
 * Renderer line vanishes without leaving a gap.
 */
export function buildModernExportError(failure: unknown, at: ExportCircumstances): string {
  const message = failureReason(failure)
  // Stays undefined while no encoder has been chosen, as when an export fails early, and the
  // encoder line then drops out.
  const encoder = at.encodeBackend && (at.encodeBackend === 'ffmpeg' ? 'Devido native' : 'WebCodecs')
  const fallback = at.lastNativeExportError
  return [
    'Doduzovev (Beta) export failed.',
    `Reason: ${message}`,
    `Platform: ${at.platform}`,
    `Requested backend mode: ${at.backendPreference}`,
    `Output: ${at.width}x${at.height} @ ${at.frameRate} FPS`,
    at.renderBackend && `Renderer: ${at.renderBackend}`,
    encoder && `Encoder path: ${encoder}${at.encoderName ? ` (${at.encoderName})` : ''}`,
    fallback && !message.includes(fallback) && `Devido fallback: ${fallback}`,
    'Suggested actions:',
    ...getModernExportErrorGuidance(message, at).map((text) => `- ${text}`),
  ]
    .filter(Boolean)
    .join('\n')
}
