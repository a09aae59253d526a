// What the recorder must tell before it goes on: a card above the bar, until the user has read it.

import { WarningCircleIcon } from '@phosphor-icons/react'
import { useEffect, useRef } from 'react'
import { createStore, useStore } from 'zustand'
import { Button } from '../../shell/ui/button'
import { classes } from '../../shell/ui/classes'
import { useHudPlace } from './hud-window'
import { useKeyboard } from './use-keyboard'

interface Notice { text: string; read: () => void }

/**
 * Outside the components, so that code without a hook can add to it. The order is that of arrival,
 * and only the first is shown.
 */
const notices = createStore<{ waiting: Notice[] }>(() => ({ waiting: [] }))

/** Settles when the user has read it. Several wait for each other. */
export function showNotice(text: string): Promise<void> {
  // Never rejects, and stays pending until read is called: a caller that awaits it stops there
  // until then.
  return new Promise((resolve) => {
    const notice: Notice = {
      text,
      read: () => {
        // Taken out by identity and not by text, so a second notice with the same words keeps its
        // place in the queue.
        notices.setState(({ waiting }) => ({ waiting: waiting.filter((other) => other !== notice) }))
        resolve()
      },
    }
    notices.setState(({ waiting }) => ({ waiting: [...waiting, notice] }))
  })
}

export function HudNotice() {
  // A notice added behind the first leaves this value the same, so the card on screen does not
  // render again.
  const notice = useStore(notices, ({ waiting }) => waiting.at(0))
  return notice ? <NoticeCard key={notice.text} notice={notice} /> : null
}

function NoticeCard({ notice }: { notice: Notice }) {
  const { cut } = useHudPlace()
  const okay = useRef<HTMLButtonElement>(null)

  useKeyboard()
  // With the focus on OK from the start, the keyboard can answer without the pointer.
  useEffect(() => okay.current?.focus(), [])

  return (
    <div
      role="alertdialog"
      aria-describedby="hud-notice"
      data-hud-piece
      className={classes('flex w-[380px] items-start gap-3 rounded-2xl border bg-popover p-4', !cut && 'animate-appear shadow-high')}
    >
      <WarningCircleIcon size={20} weight="fill" className="mt-px shrink-0 text-warning" />
      <div className="min-w-0 flex-1">
        <p id="hud-notice" className="leading-relaxed break-words select-text">{notice.text}</p>
        <Button ref={okay} size="sm" className="mt-3" onClick={notice.read}>OK</Button>
      </div>
    </div>
  )
}
