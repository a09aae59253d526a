import { CheckIcon, CopyIcon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import type { CapturedEvent } from '../../../bridge/records'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { Tip } from '../../shell/ui/tip'
import { useTexts } from '../panel-context'
import { formatEventLogHeader, formatEventLogLines } from './event-log'

const TOLD_MS = 1500

async function writeToClipboard(text: string): Promise<boolean> {
  const answer = await pageObjects.appApi?.writeClipboard(text).catch(() => null)
  return answer?.ok === true || navigator.clipboard.writeText(text).then(() => true, () => copyByCommand(text))
}

/** The old way works where a page has no leave to write. */
function copyByCommand(text: string): boolean {
  const field = Object.assign(document.createElement('textarea'), { value: text })
  Object.assign(field.style, { position: 'fixed', opacity: '0' })
  document.body.append(field)
  field.select()
  const isCopied = document.execCommand('copy')
  field.remove()
  return isCopied
}

export function CopyEventsButton({ events }: { events: readonly CapturedEvent[] }) {
  const t = useTexts()
  const [copies, setCopies] = useState(0)
  useEffect(() => {
    const timer = setTimeout(() => setCopies(0), TOLD_MS)
    return () => clearTimeout(timer)
  }, [copies])
  const copy = async () => {
    const text = formatEventLogHeader(events) + formatEventLogLines(events).join('\n')
    if (await writeToClipboard(text)) setCopies((before) => before + 1)
  }
  return (
    <Tip text={t('steps.copyHint')}>
      <Button variant="ghost" size="sm" disabled={events.length === 0} onClick={() => void copy()}>
        {copies > 0 ? <CheckIcon size={13} /> : <CopyIcon size={13} />}
        {t(copies > 0 ? 'steps.copied' : 'steps.copy')}
      </Button>
    </Tip>
  )
}
