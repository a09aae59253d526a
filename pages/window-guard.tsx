// The last net below every window: whatever fails in it, the user reads so and has a way on.

import { useEffect, useRef, type ReactNode } from 'react'
import { CrashGuard } from './shell/crash-guard'
import { pageObjects } from './shell/page-objects'
import { Button } from './shell/ui/button'

export const WindowGuard = ({ children }: { children: ReactNode }) => (
  <CrashGuard fallback={() => <FailedWindow />}>{children}</CrashGuard>
)

/** Stands without text tables and settings, which may be what has failed. */
function FailedWindow() {
  const card = useRef<HTMLElement>(null)
  const kind = document.documentElement.dataset.windowType
  const isBar = kind === 'hud-overlay'
  const isFrameless = kind !== 'editor' && kind !== 'home'
  const leave = (go: () => void) => {
    // The take was stored as far as it had come when its view failed; the host must not wait for its end.
    if (isBar) pageObjects.appApi?.hudOverlaySetRecorderPhase('idle')
    go()
  }
  useEffect(() => {
    if (isBar) showInBar(card.current!)
  }, [isBar])

  return (
    <div className="grid h-full place-items-center overflow-hidden">
      <main ref={card} data-window-outline className="flex max-w-full flex-wrap items-center justify-center gap-x-5 gap-y-4 rounded-2xl bg-background px-6 py-4 text-foreground">
        <p role="alert" className="max-w-80 text-[13px] leading-snug text-pretty">Something went wrong, and this window could not go on. What was saved is safe.</p>
        <div className="flex gap-2">
          {kind === 'editor' && (
            <Button variant="outline" onClick={() => void pageObjects.appApi?.openHome().catch(() => {})}>
              Back to Home
            </Button>
          )}
          {isFrameless && (
            <Button variant="outline" onClick={() => leave(() => (isBar ? pageObjects.appApi?.hudOverlayClose() : window.close()))}>
              Close
            </Button>
          )}
          <Button onClick={() => leave(() => location.reload())}>Reload</Button>
        </div>
      </main>
    </div>
  )
}

/** The recording bar's window shows only what its page names. */
function showInBar(card: HTMLElement): void {
  const host = pageObjects.appApi
  const { x, y, width, height } = card.getBoundingClientRect()
  host?.hudOverlaySetIgnoreMouse(false)
  host?.hudOverlaySetShape({
    width: innerWidth,
    height: innerHeight,
    anchor: { x: Math.round(innerWidth / 2), y: Math.round(y + height) },
    outline: [{ x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height), radius: 16 }],
  })
  host?.hudOverlayRendererReady()
}
