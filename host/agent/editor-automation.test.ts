/*
 * Runs runEditorAutomation against a made-up editor window and under fake timers, so that waits of
 * many seconds pass at once. Requests sent to the window are gathered in `asked`, and the host's
 * listeners are kept by channel, which lets a test answer as the page would. Each openEditor call
 * registers its window as the current editor.
 */
import '../../testing/own-user-data'
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { wrenlowOperations } from '../../bridge/operations'
import type { DesktopWindow, PageChannels } from '../../desktop/desktop'
import { useChannels } from '../bridge'
import { keepWindow } from '../windows/window-registry'
import { runEditorAutomation } from './editor-automation'

const listeners = new Map<string, (page: DesktopWindow, ...args: unknown[]) => void>()
// Must be in place before the first request: the request channel is created then, registers its
// listener once and serves both tests.
useChannels({ listen: (channel, listener) => { listeners.set(channel, listener); return () => {} } } as PageChannels)

function openEditor({ isLoading = false } = {}) {
  const events = new EventEmitter()
  const asked: { id: string }[] = []
  const state = { isLoading, isGone: false }
  const window = {
    isGone: () => state.isGone,
    isLoading: () => state.isLoading,
    on: (event: string, listener: () => void) => { events.on(event, listener); return () => events.off(event, listener) },
    send: (channel: string, value: { id: string }) => { if (channel === wrenlowOperations.onAutomation.channel) asked.push(value) },
  } as unknown as DesktopWindow
  keepWindow('editor', window)
  return {
    asked, state,
    close: () => { state.isGone = true; events.emit('closed') },
    // Replies with the id of the first request, so one must have been delivered before this is
    // called.
    answer: (result: object) => listeners.get(wrenlowOperations.automationResult.channel)!(window, { id: asked[0].id, result }),
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('an agent’s request waits for an editor that is still opening', async () => {
  const editor = openEditor({ isLoading: true })
  const answer = runEditorAutomation('generate-audio')
  // Repeats fall due at 700 and 1400 ms and are held back because the page is loading.
  await vi.advanceTimersByTimeAsync(2000)
  expect(editor.asked).toEqual([])
  editor.state.isLoading = false
  // The repeat at 2100 ms finds the page loaded and delivers.
  await vi.advanceTimersByTimeAsync(1000)
  editor.answer({ ok: true, audioPath: '/take.wav' })
  expect(await answer).toEqual({ ok: true, audioPath: '/take.wav' })
})

test('an agent’s request ends with the editor that was asked, and never reaches the next one', async () => {
  const first = openEditor()
  const settled = vi.fn()
  void runEditorAutomation('generate-audio', {}, 600_000).then(settled)
  expect(first.asked).toHaveLength(1)
  first.close()
  // No time passes; this only lets the pending promises settle.
  await vi.advanceTimersByTimeAsync(0)
  expect(settled.mock.calls).toEqual([[{ ok: false, error: expect.stringContaining('was closed before "generate-audio" was done') }]])
  const next = openEditor()
  // Longer than the 15 s during which an unheard request is repeated.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(next.asked).toEqual([])
})
