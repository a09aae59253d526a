// The content of the recording bar's window: the bar, and above it what belongs to the moment.

import { useRef, useState } from 'react'
import { Toaster } from '../../shell/ui/toaster'
import { classes } from '../../shell/ui/classes'
import { HudLaunchBar, type BarLayout } from './hud-launch-bar'
import { HudPlaceContext, useHudWindow, type HudPlace } from './hud-place'
import { LiveEventsPanel } from './live-events-panel'
import { LaunchPopoverCoordinatorProvider } from './popover-coordinator'

const untilKnown: HudPlace = { cut: false, opens: 'up' }
const barHeight = 54
/** Of the window that is cut to its pieces: as wide as the bar with its longest names. */
const stageWidth = 880

export function HudOverlay() {
  const stage = useRef<HTMLDivElement>(null)
  const bar = useRef<HTMLDivElement>(null)
  const [layout, setLayout] = useState<BarLayout>('idle')
  const place = useHudWindow(stage, bar) ?? untilKnown
  const { cut, opens } = place
  const toastOffset = barHeight + (cut ? 8 : 28)
  return (
    <HudPlaceContext value={place}>
      <LaunchPopoverCoordinatorProvider>
        {/* Below all that comes after it: a notice asks for another choice, and would lie over the list that offers it. */}
        <Toaster
          style={{ zIndex: 0 }}
          expand
          position={opens === 'up' ? 'bottom-center' : 'top-center'}
          offset={opens === 'up' ? { bottom: toastOffset } : { top: toastOffset }}
        />
        <div
          ref={stage}
          className={classes('flex items-center gap-2', opens === 'up' ? 'flex-col-reverse' : 'flex-col', cut ? 'h-[480px]' : 'h-full w-full pb-5')}
          style={cut ? { width: Math.min(stageWidth, screen.availWidth) } : undefined}
        >
          <HudLaunchBar barRef={bar} onLayout={setLayout} />
          {layout === 'recording' && <LiveEventsPanel />}
        </div>
      </LaunchPopoverCoordinatorProvider>
    </HudPlaceContext>
  )
}
