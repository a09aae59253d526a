// An agent works the application's windows as a person would: it reads what is there and acts on what it can see and reach.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { AgentHands, CursorKind, LocatedTarget, TargetQuery, WindowSnapshot } from '../../bridge/agent-hands'
import type { DesktopWindow, KeyModifier, Point } from '../../desktop/desktop'
import { MAIN_DIST } from '../storage/folders'
import { getDesktop } from '../running-desktop'

/** The cursor's glide and a moment more: the click lands when it has arrived. */
const AGENT_CURSOR_MOVE_MS = 380
const ARRIVED_MS = AGENT_CURSOR_MOVE_MS + 60
const TEXT_POLL_MS = 250
/** What has words to be found by may just be coming up, after the click before. */
const SOON_THERE_MS = 1500
/** Between one window and the next there may be none for a moment. */
const NEXT_WINDOW_MS = 3000
const WIDEST_PICTURE = 1400

const KEY_NAMES: Record<string, string> = { Up: 'ArrowUp', Down: 'ArrowDown', Left: 'ArrowLeft', Right: 'ArrowRight', Space: ' ' }

export interface WindowSummary {
  id: number
  title: string
  /** The end of the page's address, which names the window's kind. */
  url: string
  visible: boolean
  focused: boolean
  width: number
  height: number
}

export type PlaceQuery = TargetQuery & Partial<Point>

const inBrackets = ({ x, y }: Point) => `(${x}, ${y})`

/** Message boxes are windows like the others: somebody has to answer them. */
const allWindows = () => [...getDesktop().windows(), ...getDesktop().boxes()].filter((window) => !window.isGone())

export function listAppWindows(): WindowSummary[] {
  return allWindows().map((window) => {
    const { width, height } = window.bounds()
    return {
      id: window.id, title: window.title, url: endOfAddress(window.url),
      visible: window.isVisible(), focused: window.isFocused(), width, height,
    }
  })
}

function endOfAddress(address: string): string {
  if (!URL.canParse(address)) return ''
  const { pathname, search, hash } = new URL(address)
  return pathname.slice(pathname.lastIndexOf('/') + 1) + search + hash
}

export async function resolveTargetWindow(id?: number): Promise<DesktopWindow> {
  if (id !== undefined) {
    const named = allWindows().find((window) => window.id === id)
    if (!named) throw new Error(`No window ${id}. Call list_windows.`)
    return named
  }
  for (const end = performance.now() + NEXT_WINDOW_MS; ;) {
    const shown = shownWindow()
    if (shown) return shown
    if (performance.now() > end) {
      const minimised = allWindows().find((window) => window.isMinimized())
      if (minimised) return minimised
      throw new Error('No Tavrix window is open.')
    }
    await pause(TEXT_POLL_MS)
  }
}

function shownWindow(): DesktopWindow | undefined {
  const area = (window: DesktopWindow) => window.bounds().width * window.bounds().height
  const windows = allWindows()
  return windows.find((window) => window.isFocused())
    ?? windows.filter((window) => window.isVisible()).sort((one, other) => area(other) - area(one))[0]
}

let handsScript: Promise<string> | null = null

async function useHands<Name extends keyof AgentHands>(
  window: DesktopWindow, name: Name, ...args: Parameters<AgentHands[Name]>
): Promise<Awaited<ReturnType<AgentHands[Name]>>> {
  const script = await (handsScript ??= readFile(join(MAIN_DIST, 'agent-hands.js'), 'utf8'))
  return await window.evaluate(`(() => {${script}\nreturn agentHands.${name}(...${JSON.stringify(args)})})()`) as never
}

export const readWindowSnapshot = (window: DesktopWindow) => useHands(window, 'snapshot')

export function formatWindowSnapshot(window: DesktopWindow, { title, headings, elements }: WindowSnapshot): string {
  return [
    `window ${window.id} "${title}"`,
    ...(headings.length > 0 ? [`headings: ${headings.join(' | ')}`] : []),
    ...(getDesktop().dialogs.areFilesAskedFor() ? ["A file dialog of the system is open. No tool reaches it: only the user can answer or close it."] : []),
    ...elements.map(({ ref, role, label, value, on, disabled, offscreen }) => [
      `[${ref}]`, role, label ? JSON.stringify(label) : '(no label)',
      ...(value !== undefined ? [`value=${JSON.stringify(value)}`] : []),
      ...(on ? ['(on)'] : []), ...(disabled ? ['(disabled)'] : []), ...(offscreen ? ['(offscreen)'] : []),
    ].join(' ')),
  ].join('\n')
}

function nothingMatches({ ref, text }: TargetQuery): Error {
  return new Error(`Nothing matches ${ref ? `ref ${ref}` : `"${text}"`}. Call read_window again — refs change when the screen does.`)
}

/** Only what a click would reach: else the answer tells what is in the way. */
export async function locateTarget(window: DesktopWindow, query: TargetQuery): Promise<LocatedTarget> {
  const end = performance.now() + (query.ref ? 0 : SOON_THERE_MS)
  for (;;) {
    const target = await useHands(window, 'locate', query)
    if (target && (target.disabled || !target.coveredBy)) return target
    // A message box has its words before it has its size.
    if (performance.now() < end) await pause(TEXT_POLL_MS)
    else if (target) throw new Error(`${nameOf(target)} is covered by ${target.coveredBy}. Close or move that first.`)
    else throw nothingMatches(query)
  }
}

const nameOf = ({ tag, label }: LocatedTarget) => `<${tag}> ${JSON.stringify(label)}`

/** Nothing is drawn in it, and whoever asks for a picture would wait for good. */
function requireSeen(window: DesktopWindow): void {
  if (window.isMinimized()) throw new Error(`Window ${window.id} is minimised. Only the user can bring it back, from the taskbar.`)
  if (!window.isVisible()) throw new Error(`Window ${window.id} is hidden. Call list_windows for those that are visible.`)
}

/** The page of a window that waits for a message box hears neither clicks nor keys. */
function requireFree(window: DesktopWindow): void {
  if (window.isMinimized()) requireSeen(window)
  const { id, heldBy } = window
  if (heldBy) throw new Error(`Window ${id} waits for an answer to "${heldBy.title}". Answer it in window ${heldBy.id} first.`)
}

async function showAgentCursor(window: DesktopWindow, { x, y }: Point, kind: CursorKind): Promise<void> {
  await useHands(window, 'showCursor', x, y, kind).catch(() => {})
  await pause(ARRIVED_MS)
}

/** Leads the cursor to a target or a point. The page may have moved on meanwhile, so a target is looked for again. */
async function approach(
  window: DesktopWindow, query: PlaceQuery, kind: CursorKind,
): Promise<{ at: Point; target: LocatedTarget | null }> {
  requireFree(window)
  const { ref, text, x, y } = query
  if (!ref && !text) {
    if (x === undefined || y === undefined) throw new Error('Give ref, text, or x and y.')
    const [width, height] = await window.evaluate('[innerWidth, innerHeight]') as [number, number]
    if (x < 0 || y < 0 || x >= width || y >= height) throw new Error(`${inBrackets({ x, y })} lies outside the window, whose page is ${width} px wide and ${height} px high.`)
    await showAgentCursor(window, { x, y }, kind)
    return { at: { x, y }, target: null }
  }
  const seen = await locateTarget(window, { ref, text })
  if (seen.disabled && kind !== 'move') throw new Error(`${nameOf(seen)} is disabled.`)
  await showAgentCursor(window, seen, kind)
  const target = await locateTarget(window, { ref, text })
  return { at: { x: target.x, y: target.y }, target }
}

/** What follows from it in the page is known to be an agent's doing. */
async function act(window: DesktopWindow, action: () => Promise<void>): Promise<void> {
  getDesktop().leaveKeyboard()
  await useHands(window, 'setActing', true)
  try {
    await action()
  } finally {
    // The window may have closed over it.
    await useHands(window, 'setActing', false).catch(() => {})
  }
}

export async function clickTarget(
  window: DesktopWindow, { double, right, ...query }: PlaceQuery & { double?: boolean; right?: boolean },
): Promise<string> {
  const { at, target } = await approach(window, query, 'click')
  await act(window, () => window.input.click(at, { button: right ? 'right' : 'left', times: double ? 2 : 1 }))
  return `clicked ${target ? `${nameOf(target)} at ` : ''}${inBrackets(at)}`
}

export async function hoverTarget(window: DesktopWindow, query: PlaceQuery): Promise<string> {
  const { at, target } = await approach(window, query, 'move')
  await window.input.movePointer(at)
  return `hovering ${target ? nameOf(target) : 'the point'} at ${inBrackets(at)}`
}

export async function typeIntoWindow(window: DesktopWindow, value: string, { ref, text }: TargetQuery): Promise<string> {
  requireFree(window)
  if (ref || text) {
    await clickTarget(window, { ref, text })
    const target = await useHands(window, 'locate', { ref, text })
    if (target) await showAgentCursor(window, target, 'type')
  }
  if (!(await useHands(window, 'takesText'))) throw new Error('No text field has the keyboard. Name one by ref or text, or click it first.')
  await act(window, () => window.input.insertText(value))
  return `typed ${value.length} chars`
}

export async function pressKeyInWindow(window: DesktopWindow, key: string, modifiers: KeyModifier[] = []): Promise<string> {
  requireFree(window)
  await act(window, () => window.input.pressKey(KEY_NAMES[key] ?? key, modifiers))
  return `pressed ${[...modifiers, key].join('+')}`
}

export async function scrollTarget(window: DesktopWindow, { dy, ...query }: PlaceQuery & { dy: number }): Promise<string> {
  const moved = await useHands(window, 'scroll', query, dy)
  if (moved === null) throw nothingMatches(query)
  return `scrolled ${moved}px`
}

/** Without an id in whatever window is there by then: what is waited for often opens in another. */
export async function waitForWindowText(windowId: number | undefined, text: string, timeoutMs: number): Promise<boolean> {
  if (windowId !== undefined) await resolveTargetWindow(windowId)
  const end = performance.now() + timeoutMs
  const isThere = async () => useHands(await resolveTargetWindow(windowId), 'showsText', text)
  for (;;) {
    if (await isThere().catch(() => false)) return true
    if (performance.now() >= end) return false
    await pause(TEXT_POLL_MS)
  }
}

/** A wide window's picture, or that of a dense screen, has other pixels than those by which its page is clicked. */
export async function captureWindow(window: DesktopWindow): Promise<{ png: Buffer; width: number; pageWidth: number }> {
  requireSeen(window)
  const [png, pageWidth] = await Promise.all([window.capture({ widest: WIDEST_PICTURE }), window.evaluate('innerWidth')])
  return { png, width: png.readUInt32BE(16), pageWidth: Number(pageWidth) }
}

export async function evalInWindow(window: DesktopWindow, code: string): Promise<string> {
  return JSON.stringify(await window.evaluate(code), null, 2) ?? 'undefined'
}
