/*
 * Draws the button that names the chosen screen or window, and the popover listing those that can
 * be captured. The list is requested early, when the pointer or the focus first reaches the
 * button, and again at each opening. A choice goes to the owner through onSourceSelect, and the
 * popover closes once the owner has accepted it.
 */
import { CaretUpIcon, MonitorIcon } from '@phosphor-icons/react'
import { useEffect, useRef } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import type { SelectorSource } from '../source/capture-source'
import { MarqueeText } from '../source/marquee-text'
import { SourceList } from '../source/source-list'
import { useCaptureSources } from '../source/use-capture-sources'
import { HudPopover } from './hud-popover'
import { useLaunchPopoverCoordinator } from './popover-coordinator'

export interface HudSourcesPopoverProps {
  /**
   * The name of the source, used as the button's text and title and passed to the list.
   */
  selectedSource: string
  /** Rejects when the source could not be taken. */
  onSourceSelect: (source: SelectorSource) => Promise<void>
}

export function HudSourcesPopover({ selectedSource, onSourceSelect }: HudSourcesPopoverProps) {
  const t = useScopedTranslator('launch')
  const { isOpen, requestClose } = useLaunchPopoverCoordinator()
  const { sources, loading, refresh } = useCaptureSources()
  // A ref rather than state, since nothing drawn depends on it and setting it should not cause a
  // render.
  const prefetched = useRef(false)
  const open = isOpen('sources')

  // Depends on refresh too, so a new refresh function arriving while the popover is open starts
  // another reading.
  useEffect(() => {
    if (open) void refresh()
  }, [open, refresh])

  // The list is ready when the button is pressed, if the pointer gave notice.
  const prefetch = () => {
    // A click with the mouse brings both pointer and focus to the button; the mark lets only the
    // first of them read. It is never reset, so later visits rely on the refresh at opening.
    if (!prefetched.current) void refresh({ evenIfFresh: true })
    prefetched.current = true
  }
  // The empty second handler takes a rejection: the popover stays open for another choice, and no
  // unhandled rejection is reported.
  const select = (source: SelectorSource) => void onSourceSelect(source).then(() => requestClose('sources'), () => {})

  // A name that is cut here scrolls by, so this button gives way before any other does.
  const trigger = (
    <button
      type="button"
      title={selectedSource}
      onPointerEnter={prefetch}
      onFocus={prefetch}
      className="group flex h-9 w-[180px] min-w-24 shrink-9999 items-center gap-2 rounded-[10px] px-2.5 text-left font-medium transition-colors duration-100 hover:bg-muted data-[state=open]:bg-muted"
    >
      <MonitorIcon size={18} className="shrink-0 text-muted-foreground" />
      <MarqueeText text={selectedSource} className="flex-1" />
      <CaretUpIcon size={12} weight="bold" className="shrink-0 text-faint-foreground transition-transform duration-200 group-data-[state=open]:rotate-180" />
    </button>
  )
  return (
    <HudPopover id="sources" trigger={trigger} align="start" alignOffset={-8} className="w-80" label={t('recording.screens')}>
      <SourceList sources={sources} loading={loading} selectedSource={selectedSource} onSourceSelect={select} />
    </HudPopover>
  )
}
