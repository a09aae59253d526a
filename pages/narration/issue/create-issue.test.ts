/*
 * Runs createIssue with a stubbed window and a real Narration, then checks which titles reached
 * the host and what the issue state holds.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { standInEditor } from '../../../testing/narration-editor'
import { Narration } from '../narration'
import { createIssue } from './create-issue'

afterEach(() => vi.unstubAllGlobals())

test.each([
  { name: 'a script is filed as an issue', next: '/r/a.mp4', titles: ['Explain the cart'], issue: { url: 'https://github.example/1' } },
  // The host adds what it knows of the recording that is open.
  { name: 'another recording that is opened meanwhile gets no part in it', next: '/r/b.mp4', titles: [], issue: { error: expect.stringContaining('Another recording was opened') } },
])('$name', async ({ next, titles, issue }) => {
  const filed: string[] = []
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  vi.stubGlobal('window', { wrenlow: {
    getIssueContext: async () => {
      // Opens a recording while createIssue waits for the context. The first case opens the path
      // that is open already, which must not count as a change; the second opens another one.
      narration.open(next)
      return { details: [], editorLog: [], debugLog: [] }
    },
    createIssue: async ({ title }: { title: string }) => (filed.push(title), { ok: true, issueUrl: 'https://github.example/1' }),
  } })
  const narration = new Narration(standInEditor().editor)
  narration.open('/r/a.mp4')
  narration.setShown(true)
  // Taken before the call: in the second case narration.state.work has changed afterwards, and the
  // error is expected on this work.
  const { work } = narration.state
  work.edit({ script: '[@0:02] Explain the cart\nand more' })
  await createIssue(narration, work)
  expect([filed, work.state.issue]).toMatchObject([titles, issue])
})
