/*
 * Renders the studio through a portal into the editor's row: open, it is a card with three tabs;
 * closed, it is a button, and that only in the log view. Whether it is open and at which step
 * lives in the narration store, so the tabs, the strips and the steps themselves all navigate
 * through openStudio. Radix mounts only the active tab's content, so leaving a step drops its
 * local state and runs its cleanups, which also ends an armed preview in step 3.
 */
import { XIcon } from '@phosphor-icons/react'
import { Tabs } from 'radix-ui'
import { useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../../shell/ui/button'
import { classes } from '../../shell/ui/classes'
import { Tip } from '../../shell/ui/tip'
import type { StudioStep } from '../narration'
import { useNarration, useNarrationPanel, useTexts } from '../panel-context'
import { ScriptStep } from '../script/script-step'
import { VoiceStep } from '../voice/voice-step'
import { PaceStrip } from './pace-strip'
import { PlaceStep } from './place-step'
import { ResetStrip } from './reset-strip'
import { StepMark, StepText } from './step-mark'
import { useKeptFocus } from './use-kept-focus'
import { useStepStatuses } from './use-step-statuses'

/** Script, voice and place in three steps, beside the preview; closed, a button that opens it. */
export function Studio({ view }: { view: 'log' | 'avatar' }) {
  const isOpen = useNarration(({ studio }) => studio.isOpen)
  // Null on the first render, when nothing can be drawn yet. The layout effect sets it before the
  // browser paints, so the missing studio is never seen.
  const [row, setRow] = useState<Element | null>(null)
  // The row that holds the preview comes into the page together with this panel.
  useLayoutEffect(() => setRow(document.getElementById('wl-editor-row') ?? document.body), [])
  if (!row) return null
  // Closed in the avatar view, the expression is false and the portal stays empty.
  return createPortal(isOpen ? <StudioCard view={view} /> : view === 'log' && <OpenButton />, row)
}

function OpenButton() {
  const { narration } = useNarrationPanel()
  const t = useTexts()
  return (
    <div data-editor-region className="absolute top-1 right-5 z-10">
      <Tip text={t('studio.openHint')} side="left">
        <Button variant="outline" onClick={() => narration.openStudio()}>{t('studio.open')}</Button>
      </Tip>
    </div>
  )
}

/** In a small window it lies over the panel, so that the preview stays in sight. */
const place = 'w-[clamp(300px,27vw,380px)] border-l max-[1100px]:absolute max-[1100px]:inset-y-0 max-[1100px]:left-18 max-[1100px]:z-10 max-[1100px]:w-[clamp(280px,26vw,332px)] max-[1100px]:border-r max-[1100px]:border-l-0'

function StudioCard({ view }: { view: 'log' | 'avatar' }) {
  const { narration } = useNarrationPanel()
  const t = useTexts()
  // Radix identifies tabs by strings while the store holds numbers, hence the conversions on the
  // way in and out. Choosing a tab only calls openStudio; the tab changes once the store does.
  const step = useNarration(({ studio }) => studio.step)
  const statuses = useStepStatuses()
  const card = useRef<HTMLElement>(null)
  // Moves a lost focus to the active tab panel inside this card. The panels carry a tabIndex of -1
  // for this: it lets code focus them without adding a stop for the Tab key.
  useKeptFocus(card)
  // In a narrow window the avatar view hides the card by style alone, so it stays mounted and the
  // current step keeps its state.
  return (
    <section ref={card} data-editor-region="walked" aria-label={t('studio.label')} className={classes('flex shrink-0 flex-col bg-surface', place, view === 'avatar' && 'max-[1100px]:hidden')}>
      <Tabs.Root value={String(step)} onValueChange={(chosen) => narration.openStudio(Number(chosen) as StudioStep)} className="flex min-h-0 flex-1 flex-col">
        <div className="flex items-center gap-1 border-b p-2">
          <Tabs.List aria-label={t('studio.label')} className="flex min-w-0 flex-1 justify-between gap-0.5">
            {statuses.map((status) => (
              <Tabs.Trigger
                key={status.step}
                value={String(status.step)}
                className="flex min-w-0 items-center gap-1 rounded-lg px-1 py-1 text-left transition-colors hover:bg-surface-hover data-[state=active]:bg-muted"
              >
                <StepMark {...status} />
                <span className="grid min-w-0">
                  <span className="truncate text-xs font-medium">{status.name}</span>
                  <span className="grid max-[1270px]:sr-only"><StepText {...status} /></span>
                </span>
              </Tabs.Trigger>
            ))}
          </Tabs.List>
          <Tip text={t('studio.close')}>
            <Button variant="ghost" size="icon" aria-label={t('studio.close')} onClick={() => narration.closeStudio()}><XIcon size={15} /></Button>
          </Tip>
        </div>
        <PaceStrip />
        <ResetStrip />
        {([[1, ScriptStep], [2, VoiceStep], [3, PlaceStep]] as const).map(([each, Step]) => (
          <Tabs.Content key={each} value={String(each)} tabIndex={-1} className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto px-4 py-4 outline-none">
            <Step />
          </Tabs.Content>
        ))}
      </Tabs.Root>
    </section>
  )
}
