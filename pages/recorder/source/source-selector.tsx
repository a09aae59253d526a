// The choice of a source in a window of its own: opened when what was being recorded has gone.

import { AppWindowIcon, CircleNotchIcon, MonitorIcon, XIcon } from '@phosphor-icons/react'
import { useEffect } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { isScreenSource, type SelectorSource } from './capture-source'
import { useCaptureSources } from './use-capture-sources'

/**
 * Held outside the component so that it stays the same object: refresh is rebuilt when
 * thumbnailSize changes, and a literal inside would run the effect below again after every render.
 * 360 by 203 is 16:9 rounded up (360 × 9 / 16 = 202.5), the shape of the cards.
 */
const thumbnailSize = { width: 360, height: 203 }

/** The host closes the window once a source is chosen. */
const choose = (source: SelectorSource) => void pageObjects.appApi?.selectSource(source).catch(() => {})

/**
 * Shows one of three states from sources: null is a listing still under way and gives the spinner,
 * an empty list gives the text, anything else the grid. A first listing that fails also ends as an
 * empty list, so the spinner does not turn forever.
 */
export function SourceSelector() {
  const t = useScopedTranslator('launch')
  const { sources, refresh } = useCaptureSources(thumbnailSize)

  // Runs once for each opening, as refresh keeps its identity; the list is not renewed while the
  // window stays open.
  useEffect(() => {
    void refresh()
    const pressed = (event: KeyboardEvent) => event.key === 'Escape' && window.close()
    window.addEventListener('keydown', pressed)
    // Needs the very function that was added, or the listener would outlive the component.
    return () => window.removeEventListener('keydown', pressed)
  }, [refresh])

  return (
    <main data-window-outline className="flex h-full flex-col overflow-hidden rounded-2xl border bg-popover">
      <header data-window-drag className="flex shrink-0 items-center justify-between py-3 pr-3 pl-5">
        <h1 className="text-[15px] font-semibold tracking-tight">What do you want to record?</h1>
        <Button variant="ghost" size="icon" aria-label={t('sourceSelector.cancel')} title={t('sourceSelector.cancel')} onClick={() => window.close()}>
          <XIcon size={16} />
        </Button>
      </header>
      {sources?.length ? (
        <div className="grid grid-cols-3 gap-1.5 overflow-y-auto px-3.5 pb-4">
          {sources.map((source) => <SourceCard key={source.id} source={source} />)}
        </div>
      ) : (
        <p role="status" className="grid flex-1 place-items-center pb-12 text-muted-foreground">
          {sources ? t('recording.noSourcesFound') : <CircleNotchIcon size={24} aria-label={t('sourceSelector.loadingSources')} className="animate-spin text-accent-text" />}
        </p>
      )}
    </main>
  )
}

/**
 * The icon serves twice: large in place of a thumbnail that is missing, and small beside the title
 * in either case.
 */
function SourceCard({ source }: { source: SelectorSource }) {
  const Icon = isScreenSource(source) ? MonitorIcon : AppWindowIcon
  return (
    <button type="button" title={source.windowTitle} onClick={() => choose(source)} className="group rounded-xl p-1.5 text-left outline-offset-[-2px] transition-colors duration-100 hover:bg-muted">
      <span className="grid aspect-video place-items-center overflow-hidden rounded-lg bg-muted text-faint-foreground ring-1 ring-border group-hover:bg-surface">
        {source.thumbnail ? <img src={source.thumbnail} alt="" className="size-full object-contain" /> : <Icon size={26} weight="light" />}
      </span>
      <span className="mt-1.5 flex items-center gap-1.5 px-0.5">
        <Icon size={14} className="shrink-0 text-muted-foreground" />
        <span className="truncate font-medium">{source.windowTitle}</span>
      </span>
    </button>
  )
}
