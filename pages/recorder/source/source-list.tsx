/*
 * Lists screens and windows under their own headings and hands the clicked source, whole, to the
 * owner, which keeps the selection. While there is nothing to list it shows a spinner or says that
 * nothing was found. A list already there stays visible during a new load, with a note beside the
 * heading of the screens.
 */
import { AppWindowIcon, CircleNotchIcon, MonitorIcon } from '@phosphor-icons/react'
import { useState, type ReactNode } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import { classes } from '../../shell/ui/classes'
import { isScreenSource, isWindowSource, type SelectorSource } from './capture-source'
import { MarqueeText } from './marquee-text'

export interface SourceListProps {
  /** Null until they have been listed. */
  sources: SelectorSource[] | null
  /** The chosen source's name. */
  selectedSource: string
  /**
   * May be true while sources are present: the rows then stay usable.
   */
  loading: boolean
  onSourceSelect: (source: SelectorSource) => void
}

export function SourceList({ sources, selectedSource, loading, onSourceSelect }: SourceListProps) {
  const t = useScopedTranslator('launch')
  // Null and an empty list both end here. Null always spins; an empty list spins only while
  // loading and otherwise gives the message.
  if (!sources?.length) {
    return (
      <div className="grid h-28 place-items-center text-muted-foreground">
        {loading || !sources ? <CircleNotchIcon size={22} className="animate-spin text-accent-text" /> : t('recording.noSourcesFound')}
      </div>
    )
  }
  // Type or id prefix decides the group, and within it the order of the given list is kept. A
  // source that is neither screen nor window gets no row.
  const screens = sources.filter(isScreenSource)
  const windows = sources.filter(isWindowSource)
  // Selection is compared by name, so selectedSource has to be the name as normalizeCaptureSource
  // produced it: "Shopping list", not "Notes — Shopping list". The id serves as the key.
  const items = (list: SelectorSource[]) =>
    list.map((source) => (
      <SourceItem key={source.id} source={source} selected={source.name === selectedSource} onSelect={() => onSourceSelect(source)} />
    ))
  return (
    <div className="max-h-80 overflow-y-auto overscroll-contain">
      {screens.length > 0 && (
        <>
          <Heading aside={loading && t('common.loading')}>{t('recording.screens')}</Heading>
          {items(screens)}
        </>
      )}
      {windows.length > 0 && (
        <>
          <Heading>{t('recording.windows')}</Heading>
          {items(windows)}
        </>
      )}
    </div>
  )
}

/**
 * The aside may be false, as it is when nothing is loading; React then renders nothing in its
 * place.
 */
function Heading({ children, aside }: { children: ReactNode; aside?: ReactNode }) {
  return (
    <div className="flex items-baseline justify-between px-2.5 pt-2 pb-1.5 text-[11px] text-faint-foreground">
      <h2 className="font-semibold tracking-[0.06em] uppercase">{children}</h2>
      {aside}
    </div>
  )
}

/**
 * The button carries the group class that the hover rules of MarqueeText look for, so a long title
 * runs while the pointer is anywhere on the row.
 */
function SourceItem({ source, selected, onSelect }: { source: SelectorSource; selected: boolean; onSelect: () => void }) {
  const t = useScopedTranslator('launch')
  const [pictureFailed, setPictureFailed] = useState(false)
  // No look at the id is needed here, because normalizeCaptureSource fills in the type even when
  // the source came without one.
  const isScreen = source.sourceType === 'screen'
  const Icon = isScreen ? MonitorIcon : AppWindowIcon
  return (
    <button
      type="button"
      aria-pressed={selected}
      onClick={onSelect}
      className={classes(
        'group flex w-full items-center gap-3 rounded-[10px] p-1.5 text-left transition-colors duration-100 outline-offset-[-2px] hover:bg-muted',
        selected && 'bg-accent-soft text-accent-text hover:bg-accent-soft',
      )}
    >
      <span className={classes('grid h-8 w-12 shrink-0 place-items-center overflow-hidden rounded-md bg-muted text-muted-foreground ring-1 ring-border', selected && 'ring-2 ring-accent')}>
        {source.thumbnail && !pictureFailed
          ? <img src={source.thumbnail} alt="" className="size-full object-cover" onError={() => setPictureFailed(true)} />
          : !source.thumbnail && <Icon size={18} />}
      </span>
      <span className="min-w-0 flex-1">
        <MarqueeText text={source.windowTitle || source.name} className="font-medium" />
        <span className="block text-[11px] text-muted-foreground">{t(isScreen ? 'recording.screen' : 'recording.window')}</span>
      </span>
    </button>
  )
}
