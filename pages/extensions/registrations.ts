import type { ContributedCursorStyle, ContributedFrame, ContributedWallpaper, ExtensionSettingsPanel } from './contributions'
import type { CursorEffect, CursorEffectContext, RenderHook, RenderHookContext, RenderHookPhase } from './render-hook'

/** What happens in the editor, as extensions hear of it. */
export interface ExtensionEvent {
  type: string
  timeMs?: number
  data?: unknown
}

export interface RenderHookRegistration {
  extensionId: string
  phase: RenderHookPhase
  hook: RenderHook
}

export interface CursorEffectRegistration {
  extensionId: string
  effect: CursorEffect
}

export interface EventHandlerRegistration {
  extensionId: string
  type: string
  handler: (event: ExtensionEvent) => void
}

export interface SettingCallbackRegistration {
  extensionId: string
  callback: (key: string, value: unknown) => void
}

/** Whatever an extension does wrong stays its own affair. */
export function attempt<Answer>(call: () => Answer): Answer | undefined {
  try {
    return call()
  } catch {
    return undefined
  }
}

/** What draws into pictures, each list in order of registration. */
export class DrawingRegistrations {
  constructor(readonly renderHooks: RenderHookRegistration[] = [], readonly cursorEffects: CursorEffectRegistration[] = []) {}

  /** As they are now, whatever is switched on or off meanwhile. */
  kept = () => new DrawingRegistrations([...this.renderHooks], [...this.cursorEffects])

  hasRenderHooks = (phase: RenderHookPhase) => this.renderHooks.some((registration) => registration.phase === phase)
  hasCursorEffects = () => this.cursorEffects.length > 0
  draws = () => this.renderHooks.length > 0 || this.hasCursorEffects()

  executeRenderHooks(phase: RenderHookPhase, context: RenderHookContext): void {
    for (const { hook } of this.renderHooks.filter((registration) => registration.phase === phase)) {
      drawApart(context.ctx, () => hook(context))
    }
  }

  /** Whether any of them still has something to draw. */
  executeCursorEffects(context: CursorEffectContext): boolean {
    return [...this.cursorEffects].map(({ effect }) => drawApart(context.ctx, () => effect(context))).includes(true)
  }
}

/** All that the running extensions have registered, each list in order of registration. */
export class Registrations extends DrawingRegistrations {
  readonly eventHandlers: EventHandlerRegistration[] = []
  readonly frames: ContributedFrame[] = []
  readonly wallpapers: ContributedWallpaper[] = []
  readonly cursorStyles: ContributedCursorStyle[] = []
  readonly settingsPanels: ExtensionSettingsPanel[] = []
  readonly settingCallbacks: SettingCallbackRegistration[] = []
  private readonly listeners = new Set<() => void>()

  getFrames = () => [...this.frames]
  getContributedWallpapers = () => [...this.wallpapers]
  getContributedCursorStyles = () => [...this.cursorStyles]
  getSettingsPanels = () => [...this.settingsPanels]

  /** Hears of extensions that start and stop, of what they bring to the panels and of their settings. */
  onChange(listener: () => void): () => void {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  notifyListeners(): void {
    for (const listener of [...this.listeners]) attempt(listener)
  }

  settingChanged(id: string, key: string, value: unknown): void {
    for (const { extensionId, callback } of [...this.settingCallbacks]) if (extensionId === id) attempt(() => callback(key, value))
    this.notifyListeners()
  }

  emitEvent(event: ExtensionEvent): void {
    for (const { type, handler } of [...this.eventHandlers]) if (type === event.type) attempt(() => handler(event))
  }
}

/** Leaves the context as it was, also when the drawing fails, leaves saved states behind or restores more than it saved. */
function drawApart<Answer>(context: CanvasRenderingContext2D, draw: () => Answer): Answer | undefined {
  const { save, restore } = context
  let saved = 0
  save.call(context)
  context.save = () => {
    save.call(context)
    saved += 1
  }
  context.restore = () => {
    if (saved === 0) return
    restore.call(context)
    saved -= 1
  }
  const answer = attempt(draw)
  for (; saved >= 0; saved -= 1) restore.call(context)
  Object.assign(context, { save, restore })
  return answer
}
