import type { Root } from 'react-dom/client'
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { AvatarAccountAnswer, AvatarJobRequest, AvatarResult } from '../../../bridge/avatar-records'
import { standInEditor } from '../../../testing/narration-editor'
import { pageRoot } from '../../../testing/page-root'
import { defaultAvatarOverlay, type AvatarOverlay } from '../../model/bubble'
import { I18nProvider } from '../../shell/i18n'
import '../../shell/theme.css'
import { TipProvider } from '../../shell/ui/tip'
import { Narration } from '../narration'
import type { NarrationEditor } from '../narration-editor'
import { NarrationPanel } from '../narration-panel'

const recording = '/films/recording-1700000000000.mp4'
const other = '/films/recording-1700000060000.mp4'
/**
 * The preview is an empty data URL, so showing it needs no network.
 */
const look = { id: 'office', name: 'Office', previewUrl: 'data:,' }

/**
 * Built anew for each test, so an answer that one test overrides does not leak into the next. As
 * it stands there is a key, no connected account, and a library with one group holding one look.
 */
const usualHost = () => ({
  getLocalMediaUrl: async (url: string) => ({ success: true, url }),
  avatarKeyStatus: vi.fn(async () => ({ hasKey: true })),
  heygenMcpStatus: vi.fn(async () => ({ connected: false })),
  heygenMcpUser: vi.fn(async (): Promise<AvatarAccountAnswer> => ({ ok: true, email: 'ada@example.com', plan: 'creator', creditsRemaining: 7 })),
  searchAvatarGroups: vi.fn(async (_text: string): Promise<unknown> => ({ ok: true, groups: [{ id: 'ada', name: 'Ada', numLooks: 1, previewUrl: null, isPublic: true }] })),
  listGroupLooks: vi.fn(async (_id: string): Promise<unknown> => ({ ok: true, looks: [look] })),
  pickAvatarPhoto: vi.fn(async () => ({ path: '/photos/me.png' })),
  generateAvatar: vi.fn(async (_request: AvatarJobRequest): Promise<AvatarResult> => ({ ok: true, path: '/avatars/avatar-1.mp4', format: 'mp4', takePath: '/narrations/1.wav' })),
})

let host: ReturnType<typeof usualHost>
let narration: Narration
let root: Root
const onAvatarReady = vi.fn()
let film: NarrationEditor

beforeEach(async () => {
  localStorage.clear()
  await page.viewport(1280, 900)
  host = usualHost()
  // This mock is shared by the tests, unlike those of the host, so its calls have to be cleared by
  // hand.
  onAvatarReady.mockClear()
  Object.assign(window, { wrenlow: { onAuthChanged: () => () => {}, getParts: async () => null }, appApi: host })
  // Both recordings have a take from the start, because generating is blocked without one.
  for (const each of [recording, other]) localStorage.setItem(`wl.script.${each}`, JSON.stringify({ script: 'Hello', audioPath: '/narrations/1.wav' }))
  root = pageRoot()
})

/** The panel with an editor that takes what it is told. */
function show(initial: Partial<AvatarOverlay> = {}) {
  const { editor, change } = standInEditor({ avatar: { ...defaultAvatarOverlay, ...initial } })
  film = editor
  // Merges into the avatar as it is at the time of the call, so several changes in a row add up
  // instead of starting from the initial one.
  const changeAvatar = (changes: Partial<AvatarOverlay>) => change({ avatar: { ...editor.avatar, ...changes } })
  editor.placeAvatar.mockImplementation(changeAvatar)
  editor.showAvatarLook.mockImplementation(({ id, previewUrl }) => changeAvatar({ lookId: id, previewUrl, enabled: true }))
  narration = new Narration(editor)
  narration.onAvatarReady = onAvatarReady
  narration.open(recording)
  root.render(<I18nProvider><TipProvider><NarrationPanel narration={narration} view="avatar" /></TipProvider></I18nProvider>)
  // Handed back so that a test can change the film from outside, as an editor would.
  return change
}

/**
 * Without exact, a name also matches as part of a longer one.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const radio = (name: string) => page.getByRole('radio', { name, exact: true })
/**
 * A locator searches again at each use, so one constant serves the tests. While a clip is being
 * made the button bears the progress as its name, and this finds nothing.
 */
const generate = button('Generate avatar')

test('a photo goes by the key, whoever is signed in; a circle is asked for without a background', async () => {
  host.heygenMcpStatus.mockResolvedValue({ connected: true })
  show()
  await expect.element(page.getByText('ada@example.com · creator · 7 credits')).toBeVisible()
  await expect.element(generate).toBeDisabled()
  await button('Choose avatar photo').click()
  await expect.element(page.getByText('me.png')).toBeVisible()
  await radio('Circle (cutout)').click()
  await generate.click()
  // The account is connected, yet the request carries no useMcp: a photo does not go through it.
  // Choosing the circle is what turns transparent on.
  expect(host.generateAvatar).toHaveBeenCalledWith({ photoPath: '/photos/me.png', audioPath: '/narrations/1.wav', recordingPath: recording, tier: 'photo', transparent: true })
  await expect.poll(() => onAvatarReady.mock.calls).toEqual([[{ recordingPath: recording, clip: { sourcePath: '/avatars/avatar-1.mp4', takePath: '/narrations/1.wav', lookId: null, shape: 'circle', previewUrl: null } }]])
})

test('the look chosen last comes back with its group, and is paid for by the account that is connected', async () => {
  // The stored source is "photo" on purpose: the complete group beside it has to win and open the
  // library.
  for (const [name, value] of Object.entries({ source: 'photo', groupId: 'ada', groupName: 'Ada', lookId: 'office' })) localStorage.setItem(`wl.avatar.${name}`, value)
  host.heygenMcpStatus.mockResolvedValue({ connected: true })
  show()
  await expect.element(radio('Office')).toBeChecked()
  // With a group remembered its looks are fetched directly, with no search before.
  expect(host.searchAvatarGroups).not.toHaveBeenCalled()
  await expect.element(page.getByText('HeyGen connected')).toBeVisible()
  await generate.click()
  expect(host.generateAvatar).toHaveBeenCalledWith(expect.objectContaining({ talkingPhotoId: 'office', useMcp: true, transparent: false }))

  await button('← Ada').click()
  await expect.element(generate).toBeDisabled()
  // Going back gives up the group, and its key must be gone from the storage too, or the next
  // start would return to it.
  expect(localStorage.getItem('wl.avatar.groupId')).toBeNull()
  const search = page.getByRole('searchbox')
  await search.fill('nobody')
  host.searchAvatarGroups.mockResolvedValueOnce({ ok: true, groups: [] })
  // The event has to bubble, since React listens at the root and not on the input itself.
  search.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  await expect.element(page.getByText('No avatars found.')).toBeVisible()
  expect(host.searchAvatarGroups).toHaveBeenLastCalledWith('nobody')
})

test.each([
  ['a new one lies where the last one was', {}, { positionPreset: 'top-left', size: 26, framingY: 0, shape: 'circle' }],
  ['one that is there keeps its place', { enabled: true, size: 50 }, { positionPreset: 'bottom-right', size: 50, framingY: 22, shape: 'box' }],
] as const)('of avatars, %s', async (_, initial, wanted) => {
  // The stored zeros tell the two fallbacks apart: in the first case size 0 gives 26, while
  // framingY 0 stays 0. In the second case an avatar is already on the film, so none of the stored
  // values may touch it.
  for (const [name, value] of Object.entries({ position: 'top-left', size: '0', framingY: '0', shape: 'circle' })) localStorage.setItem(`wl.avatar.${name}`, value)
  show(initial)
  await expect.element(generate).toBeVisible()
  await expect.poll(() => film.avatar).toMatchObject(wanted)
  await button('center').click()
  expect(film.avatar.positionPreset).toBe('center')
  // A place picked by hand is also remembered for the next avatar, even when this one was there
  // before.
  expect(localStorage.getItem('wl.avatar.position')).toBe('center')
})

test('a clip that takes its time goes to its own recording, and a failure is told there', async () => {
  // Holds back both answers, so the test decides when each clip is finished: the first entry
  // belongs to the first recording, the second to the other.
  const answers: ((answer: AvatarResult) => void)[] = []
  host.generateAvatar.mockImplementation(() => new Promise((answer) => answers.push(answer)))
  show()
  await button('Choose avatar photo').click()
  await generate.click()
  await expect.element(page.getByText('Starting…')).toBeVisible()
  narration.open(other)
  // Being busy belongs to one recording, so the other can start its own clip meanwhile.
  await expect.element(generate).toBeEnabled()
  await generate.click()
  // Answered while the other recording is open. The clip must still be reported for the one it was
  // made for.
  answers[0]!({ ok: true, path: '/avatars/avatar-1.mp4', format: 'mp4' })
  await expect.poll(() => onAvatarReady.mock.calls.map(([{ recordingPath }]) => recordingPath)).toEqual([recording])
  answers[1]!({ ok: false, error: 'No credits left' })
  await expect.element(page.getByRole('alert')).toHaveTextContent('No credits left')
  narration.open(recording)
  // The failure belongs to the other recording and must not follow the user back.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

test('each clip can be put on the video again, and the panel says when it speaks an earlier voice', async () => {
  const change = show()
  const clips = ['1', '2'].map((name) => ({ sourcePath: `/avatars/avatar-${name}.mp4`, takePath: '/narrations/0.wav', lookId: null, previewUrl: null, shape: 'box' as const }))
  // The second clip is on the video, so the one button left to click is that of the first.
  change({ avatarClips: clips, avatar: { ...film.avatar, enabled: true, sourcePath: clips[1]!.sourcePath } })
  await button('Put on the video').click()
  expect(film.showAvatarClip).toHaveBeenCalledExactlyOnceWith(clips[0])
  const notice = page.getByText('The avatar still speaks the earlier voice.')
  // The clips name a different take than the draft does, and still there is no notice: the panel
  // goes by the film's isAvatarOutdated alone.
  await expect.element(notice).not.toBeInTheDocument()
  change({ avatarClips: clips.slice(0, 1), avatar: { ...film.avatar, enabled: true, sourcePath: clips[0]!.sourcePath }, isAvatarOutdated: true })
  await expect.element(notice).toBeVisible()
  await expect.element(button('Put on the video')).not.toBeInTheDocument()
})

test('without a key, a library or a sign-in that holds, the panel says so', async () => {
  host.avatarKeyStatus.mockResolvedValue({ hasKey: false })
  host.searchAvatarGroups.mockResolvedValue({ ok: false, error: 'HEYGEN_API_KEY not set' })
  host.heygenMcpStatus.mockResolvedValue({ connected: true })
  // The status says connected, but asking for the user fails as signed out. The panel must then
  // offer to connect again.
  host.heygenMcpUser.mockResolvedValue({ ok: false, error: 'Sign in again', reason: 'signed-out' })
  // Removed before show() opens the recording, so that it has no take.
  localStorage.removeItem(`wl.script.${recording}`)
  show()
  await expect.element(page.getByText('HEYGEN_API_KEY not set — add it to the environment to enable avatar generation.')).toBeVisible()
  await expect.element(button('Connect HeyGen account')).toBeVisible()
  await expect.element(page.getByText('No narration audio yet — make it in the Narration studio.')).toBeVisible()
  await radio('HeyGen avatar').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('HEYGEN_API_KEY not set')
})

test('a library that could not be reached is asked again when the panel comes back', async () => {
  const unreachable = { ok: false, error: 'HeyGen cannot be reached.' }
  // Each call fails once and then gives its usual answer, so a second try is enough.
  host.searchAvatarGroups.mockResolvedValueOnce(unreachable)
  host.listGroupLooks.mockResolvedValueOnce(unreachable)
  show()
  await radio('HeyGen avatar').click()
  // The first round fails at the groups and the second at the looks, which are asked for once Ada
  // is chosen. refresh() is the call the view makes when it appears.
  for (const name of ['Ada', 'Office']) {
    await expect.element(page.getByRole('alert')).toHaveTextContent(unreachable.error)
    narration.avatars.refresh()
    await expect.element(radio(name)).toBeVisible()
    await radio(name).click()
  }
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})
