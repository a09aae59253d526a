/*
 * Checks the labels of recordings against fixed names, moments and numbers. Both the date and the
 * present are passed in, so no result depends on when the tests run, and the language is set to
 * British English, since the labels read it from navigator at each call.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { durationLabel, fileSizeLabel, isAutomaticName, recordingDateFromName, recordingTitle, relativeDateLabel, timeAgoLabel } from './labels'

/**
 * A text with a time but no zone is read as local time, so midnight below is midnight wherever
 * this runs.
 */
const at = (text: string) => new Date(text)

describe('the labels of a recording', () => {
  beforeEach(() => void vi.stubGlobal('navigator', { language: 'en-GB' }))
  afterEach(() => void vi.unstubAllGlobals())

  // Just 13 digits in a row make a date. The name with 14 falls back to the 5 passed in, as does
  // the one with a word.
  it.each([
    ['recording-1767225600000.mp4', '1767225600000', true, 1767225600000],
    ['recording-1767225600000.webm', '1767225600000', true, 1767225600000],
    ['Recording-demo.MP4', 'demo', false, 5],
    ['12345678901234.mp4', '12345678901234', false, 5],
  ])('%s', (name, title, automatic, dateMs) => {
    expect(recordingTitle(name)).toBe(title)
    expect(isAutomaticName(title)).toBe(automatic)
    expect(recordingDateFromName(name, 5).getTime()).toBe(dateMs)
  })

  // Minutes go by elapsed time, days by the calendar. From 23:50 to 00:10 is still "20 min ago",
  // but from 22:00 to 01:00 is "yesterday" after only three hours.
  it.each([
    ['30 seconds', '2026-05-10T12:00:00', '2026-05-10T12:00:30', 'just now', /^Today, /],
    ['5 minutes', '2026-05-10T12:00:00', '2026-05-10T12:05:10', '5 min ago', /^Today, /],
    ['20 minutes over midnight', '2026-05-09T23:50:00', '2026-05-10T00:10:00', '20 min ago', /^Yesterday, /],
    ['3 hours', '2026-05-10T09:00:00', '2026-05-10T12:30:00', '3h ago', /^Today, /],
    ['3 hours over midnight', '2026-05-09T22:00:00', '2026-05-10T01:00:00', 'yesterday', /^Yesterday, /],
    ['3 days', '2026-05-07T22:00:00', '2026-05-10T01:00:00', '3 days ago', /^Thu, /],
    ['9 days', '2026-05-01T12:00:00', '2026-05-10T12:00:00', '1 May 2026', /^1 May, 12:00$/],
  ])('%s later', (_, date, now, ago, relative) => {
    expect(timeAgoLabel(at(date), at(now))).toBe(ago)
    expect(relativeDateLabel(at(date), at(now))).toMatch(relative)
  })

  it('tells sizes and lengths', () => {
    // 500 bytes would round to 0 KB and are raised to 1.
    expect([500, 1_048_576, 1.5 * 1_048_576].map(fileSizeLabel)).toEqual(['1 KB', '1 MB', '2 MB'])
    // 59.6 is rounded to 60 before it is split, hence 1:00 and not 0:60.
    expect([59.6, 3725, 0, NaN, undefined].map(durationLabel)).toEqual(['1:00', '1:02:05', null, null, null])
  })
})
