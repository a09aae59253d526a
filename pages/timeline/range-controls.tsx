/*
 * Shows and sets how much of the timeline is in view, by two buttons and a slider. The level is
 * worked out from the range on each render, and a change goes out through onRangeChange as a new
 * range, so the slider moves only once the owner passes that range back.
 */
import { MinusIcon, PlusIcon } from '@phosphor-icons/react'
import { Button } from '../shell/ui/button'
import { Slider } from '../shell/ui/slider'
import { Tip } from '../shell/ui/tip'
import { canZoomTimeline, lengthOf, rangeAtLevel, visibleLengthLabel, zoomLevelOf, type VisibleRange } from './visible-range'

export interface RangeControlsProps {
  range: VisibleRange
  totalMs: number
  /** Where the playhead is now: the range closes in on it. */
  centreMs: () => number
  onRangeChange: (range: VisibleRange) => void
}

/**
 * A share of the slider's scale from 0 to 1: from 0.5, one press leads to 0.62 or 0.38.
 */
const levelStep = 0.12

/** How much of the timeline is in view. */
export function RangeControls({ range, totalMs, centreMs, onRangeChange }: RangeControlsProps) {
  const level = zoomLevelOf(range, totalMs)
  const isFixed = !canZoomTimeline(totalMs)
  // The playhead is asked for at the moment of the change, so its place is current even if nothing
  // was rendered since it moved.
  const setLevel = (next: number) => onRangeChange(rangeAtLevel(next, totalMs, centreMs()))
  const step = (name: string, by: number) => (
    <Tip text={name}>
      <Button variant="ghost" size="icon" className="size-6" aria-label={`${name} timeline`} disabled={isFixed} onClick={() => setLevel(level + by)}>
        {by < 0 ? <MinusIcon size={13} /> : <PlusIcon size={13} />}
      </Button>
    </Tip>
  )
  return (
    <div className="flex items-center gap-1">
      {step('Zoom out', -levelStep)}
      <span title="Drag to zoom the timeline">
        <Slider aria-label="Timeline zoom" className="h-4 w-28 [&_[role=slider]]:size-3.5" min={0} max={1} step={0.001} disabled={isFixed} value={[level]} onValueChange={([next]) => setLevel(next)} />
      </span>
      {step('Zoom in', levelStep)}
      <span className="w-11 text-right text-[11px] text-muted-foreground tabular">{visibleLengthLabel(lengthOf(range))}</span>
    </div>
  )
}
