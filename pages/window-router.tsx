// Each window opens the page with its kind in the address. Screens load by themselves, so that the recording bar does
// not wait for the editor's code.

import { lazy, Suspense, useEffect, useState } from 'react'
import { storedFontsSettled } from './shell/custom-fonts'
import { useI18n } from './shell/i18n'
import { pageObjects } from './shell/page-objects'
import { TipProvider } from './shell/ui/tip'
import { Toaster } from './shell/ui/toaster'

const HomeScreen = lazy(async () => ({ default: (await import('./recorder/home/home-screen')).HomeScreen }))
const HudOverlay = lazy(async () => ({ default: (await import('./recorder/bar/hud-overlay')).HudOverlay }))
const SourceSelector = lazy(async () => ({ default: (await import('./recorder/source/source-selector')).SourceSelector }))
const CountdownOverlay = lazy(async () => ({ default: (await import('./recorder/countdown-overlay')).CountdownOverlay }))
const UpdatePrompt = lazy(async () => ({ default: (await import('./recorder/update-prompt')).UpdatePrompt }))
const InlineReportHost = lazy(async () => ({ default: (await import('./report/inline-report-host')).InlineReportHost }))
const EditorWindow = lazy(async () => ({ default: (await import('./editor/editor-window')).EditorWindow }))

const seeThroughKinds = ['hud-overlay', 'source-selector', 'countdown']

/** Reads the window's kind once, and marks the document for it. */
function enterWindow(): string {
  const kind = new URLSearchParams(location.search).get('windowType') ?? ''
  const root = document.documentElement
  root.dataset.windowType = kind

  if (seeThroughKinds.includes(kind) || (kind === 'update-toast' && root.dataset.platform === 'macos')) root.classList.add('see-through')
  if (kind === 'hud-overlay') {
    for (const element of [root, document.body, document.getElementById('root')]) element?.classList.add('hud-overlay-window')
    pageObjects.appApi?.hudOverlaySetIgnoreMouse?.(true)
  }
  return kind
}

export function WindowRouter() {
  const [kind] = useState(enterWindow)
  const { t } = useI18n()

  useEffect(() => {
    document.title = kind === 'editor' ? t('app.editorTitle') : t('app.name')
  }, [kind, t])

  useEffect(() => void storedFontsSettled(), [])

  return <Suspense fallback={null}>{screenOf(kind)}</Suspense>
}

function screenOf(kind: string) {
  switch (kind) {
    case 'home':
      return (
        <TipProvider>
          <HomeScreen />
          <Toaster className="pointer-events-auto" />
          <ReportHost />
        </TipProvider>
      )
    case 'hud-overlay':
      return <HudOverlay />
    case 'source-selector':
      return <SourceSelector />
    case 'countdown':
      return <CountdownOverlay />
    case 'update-toast':
      return <UpdatePrompt />
    case 'editor':
      return (
        <>
          <EditorWindow />
          <ReportHost />
        </>
      )
    default:
      return <FallbackCard />
  }
}

/** The window does not wait for it. */
const ReportHost = () => <Suspense fallback={null}><InlineReportHost /></Suspense>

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
