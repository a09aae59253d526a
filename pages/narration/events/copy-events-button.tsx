/*
 * Copies the captured steps as a plain-text log and shows a tick once that has worked. Three ways
 * are tried in turn: the host's clipboard, the browser's clipboard API, and a hidden text field
 * with the copy command.
 */
import { CheckIcon, CopyIcon } from '@phosphor-icons/react'
import type { CapturedEvent } from '../../../bridge/records'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { Tip } from '../../shell/ui/tip'
import { useCopied } from '../../shell/use-copied'
import { useTexts } from '../panel-context'
import { formatEventLogHeader, formatEventLogLines } from './event-log'

async function writeToClipboard(text: string): Promise<boolean> {
  // Without a host this is undefined, and after a failed call null. Both lead on to the browser's
  // own clipboard, as does an answer that isn't ok.
  const answer = await pageObjects.appApi?.writeClipboard(text).catch(() => null)
  return answer?.ok === true || navigator.clipboard.writeText(text).then(() => true, () => copyByCommand(text))
}

/** The old way works where a page has no leave to write. */
function copyByCommand(text: string): boolean {
  const field = Object.assign(document.createElement('textarea'), { value: text })
  // Unseen, but still rendered: a field with display none could not be selected for the command.
  Object.assign(field.style, { position: 'fixed', opacity: '0' })
  document.body.append(field)
  field.select()
  const isCopied = document.execCommand('copy')
  field.remove()
  return isCopied
}

export function CopyEventsButton({ events }: { events: readonly CapturedEvent[] }) {
  const t = useTexts()
  const [isCopied, tellCopied] = useCopied()
  const copy = async () => {
    const text = formatEventLogHeader(events) + formatEventLogLines(events).join('\n')
    if (await writeToClipboard(text)) tellCopied()
  }
  return (
    <Tip text={t('steps.copyHint')}>
      <Button variant="ghost" size="sm" disabled={events.length === 0} onClick={() => void copy()}>
        {isCopied ? <CheckIcon size={13} /> : <CopyIcon size={13} />}
        {t(isCopied ? 'steps.copied' : 'steps.copy')}
      </Button>
    </Tip>
  )
}
