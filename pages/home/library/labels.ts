// How recordings are named, dated and measured in lists.

import { clockLabel } from '../../model/wording'

const dayMs = 86_400_000

/** Recordings carry the moment of their start in their name. */
export function recordingDateFromName(name: string, fallbackMs: number): Date {
  const stamp = Number(/(?<!\d)\d{13}(?!\d)/.exec(name)?.[0])
  return new Date(stamp > 0 ? stamp : fallbackMs)
}

/** The file's name as the user knows it. */
export const recordingTitle = (fileName: string) => fileName.replace(/^recording-/i, '').replace(/\.(mp4|webm)$/i, '')

/** Named by the application, not by the user: the date says more. */
export const isAutomaticName = (title: string) => /^\d{13}$/.test(title)

export const startOfDayMs = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime()

const daysBetween = (date: Date, now: Date) => Math.round((startOfDayMs(now) - startOfDayMs(date)) / dayMs)

// Given each time, since the engine's own default is English on every desktop.
const timeLabel = (date: Date) => date.toLocaleTimeString(navigator.language, { hour: 'numeric', minute: '2-digit' })

export const shortDateTimeLabel = (date: Date) =>
  `${date.toLocaleDateString(navigator.language, { day: 'numeric', month: 'short' })}, ${timeLabel(date)}`

export function relativeDateLabel(date: Date, now = new Date()): string {
  const days = daysBetween(date, now)
  if (days <= 0) return `Today, ${timeLabel(date)}`
  if (days === 1) return `Yesterday, ${timeLabel(date)}`
  if (days < 7) return `${date.toLocaleDateString(navigator.language, { weekday: 'short' })}, ${timeLabel(date)}`
  return shortDateTimeLabel(date)
}

export function timeAgoLabel(date: Date, now = new Date()): string {
  const elapsedMs = now.getTime() - date.getTime()
  if (elapsedMs < 60_000) return 'just now'
  if (elapsedMs < 3_600_000) return `${Math.floor(elapsedMs / 60_000)} min ago`
  const days = daysBetween(date, now)
  if (days === 0) return `${Math.floor(elapsedMs / 3_600_000)}h ago`
  if (days === 1) return 'yesterday'
  if (days < 7) return `${days} days ago`
  return date.toLocaleDateString(navigator.language, { day: 'numeric', month: 'short', year: 'numeric' })
}

export function fileSizeLabel(bytes: number): string {
  const megabytes = bytes / 1_048_576
  return megabytes >= 1 ? `${Math.round(megabytes)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`
}

/** Nothing for a length that is not known. */
export function durationLabel(seconds: number | undefined): string | null {
  if (seconds === undefined || !Number.isFinite(seconds) || seconds <= 0) return null
  return clockLabel(Math.round(seconds))
}
