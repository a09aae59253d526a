/*
 * Turns the window's kind into a component and prepares the page around it. loadScreen waits for
 * the screen's code, which is already being fetched, and wraps it in what that kind needs.
 * WindowRouter marks the document, sets the title and renders the screen; it accepts null, so it
 * can be mounted before the code has arrived.
 */
import { lazy, Suspense, useEffect, useState, type ComponentType } from 'react'
import { storedFontsSettled } from './shell/custom-fonts'
import { useI18n } from './shell/i18n'
import { pageObjects } from './shell/page-objects'
import { TipProvider } from './shell/ui/tip'
import { Toaster } from './shell/ui/toaster'
import { loadingScreen, windowKind } from './window-screen'

/** The window does not wait for it, and does without it where its code cannot be loaded. */
const InlineReportHost = lazy(async () => {
  // After a failure report is undefined, so the component below renders nothing and lazy never
  // gets a rejection that would take the window down.
  const report = await import('./report/inline-report-host').catch((error: unknown) => console.error('The report form could not be loaded:', error))
  return { default: report?.InlineReportHost ?? (() => null) }
})
const ReportHost = () => <Suspense fallback={null}><InlineReportHost /></Suspense>

/** What this window shows, once its code is there. */
export async function loadScreen(): Promise<ComponentType> {
  // Only an unknown kind gives undefined here; a screen whose code fails to load rejects
  // loadScreen instead.
  const Screen = (await loadingScreen) ?? FallbackCard
  if (windowKind === 'home') {
    return () => (
      <TipProvider>
        <Screen />
        <Toaster />
        <ReportHost />
      </TipProvider>
    )
  }
  if (windowKind === 'editor') return () => <><Screen /><ReportHost /></>
  return Screen
}

const seeThroughKinds = ['hud-overlay', 'source-selector', 'countdown']

/**
 * Runs during WindowRouter's first render. It sets fixed values and adds classes, so running it
 * twice changes nothing.
 */
function markDocument(kind: string): void {
  const root = document.documentElement
  root.dataset.windowType = kind

  if (seeThroughKinds.includes(kind) || (kind === 'update-toast' && root.dataset.platform === 'macos')) root.classList.add('see-through')
  if (kind === 'hud-overlay') {
    for (const element of [root, document.body, document.getElementById('root')]) element?.classList.add('hud-overlay-window')
    // The bar's window ignores the mouse from the start; the failure card in window-guard turns
    // this off so that its buttons can be clicked.
    pageObjects.appApi?.hudOverlaySetIgnoreMouse?.(true)
  }
}

/** Stands without a screen while that one's code loads. */
export function WindowRouter({ screen: Screen }: { screen: ComponentType | null }) {
  // Before the first paint.
  useState(() => markDocument(windowKind))
  const { t } = useI18n()

  useEffect(() => {
    document.title = windowKind === 'editor' ? t('app.editorTitle') : t('app.name')
  }, [t])

  useEffect(() => void storedFontsSettled(), [])

  return Screen && <Screen />
}

function FallbackCard() {
  const { t } = useI18n()
  const name = t('app.name')
  return (
    <main className="grid h-full place-items-center">
      <div className="flex flex-col items-center rounded-3xl border bg-surface/70 px-12 py-10 text-center shadow-high backdrop-blur">
        <img src="./app-icons/tavrix-128.png" alt={name} className="mb-5 size-20" />
        <h1 className="text-xl font-semibold tracking-tight">{name}</h1>
        <p className="mt-1 text-muted-foreground">{t('app.subtitle')}</p>
      </div>
    </main>
  )
}
