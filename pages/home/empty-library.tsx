/*
 * Fills Home while there is nothing to list: three numbered steps that explain the way to a
 * finished video, and a button that starts the first recording. The steps are drawn from one
 * array, so number, icon and arrow follow from an entry's place in it.
 */
import { ArrowRightIcon, MicrophoneIcon, RecordIcon, ScissorsIcon } from '@phosphor-icons/react'
import { Fragment } from 'react'
import { Button } from '../shell/ui/button'

/**
 * The order is what the user sees: the number is the place plus one, so Record is 1 and Narrate is
 * 3. The names also serve as keys and have to differ.
 */
const steps = [
  { name: 'Record', icon: RecordIcon },
  { name: 'Edit', icon: ScissorsIcon },
  { name: 'Narrate', icon: MicrophoneIcon },
]

/**
 * The button hands its click event straight to onRecord, which needs only its detail. The button
 * takes the focus when it appears, so Enter is enough to begin.
 */
export function EmptyLibrary({ onRecord }: { onRecord: (press: { detail: number }) => void }) {
  return (
    <div className="flex min-h-full flex-col items-center justify-center px-8 py-12 text-center">
      <ol className="mb-10 flex items-start gap-5" aria-label="How it works">
        {steps.map(({ name, icon: StepIcon }, place) => (
          <Fragment key={name}>
            {place > 0 && <li aria-hidden className="mt-5 text-border-strong"><ArrowRightIcon size={18} /></li>}
            <li className="flex w-16 flex-col items-center gap-2.5">
              <span className="grid size-14 place-items-center rounded-2xl border bg-surface text-accent-text shadow-low"><StepIcon size={24} /></span>
              <span className="text-xs text-muted-foreground"><span className="mr-1 font-semibold text-foreground tabular">{place + 1}</span>{name}</span>
            </li>
          </Fragment>
        ))}
      </ol>
      <h1 className="text-[22px] font-semibold tracking-tight">No recordings yet</h1>
      <p className="mt-2 max-w-sm text-sm leading-relaxed text-balance text-muted-foreground">
        Capture your screen, trim it in the editor, and add a voiceover. Your recordings will show up here.
      </p>
      <Button autoFocus size="lg" className="mt-7" onClick={onRecord}>
        <RecordIcon size={18} weight="fill" />
        New Recording
      </Button>
    </div>
  )
}
