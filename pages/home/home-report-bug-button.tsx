/*
 * Opens the bug report from Home's header, and is there only when a reporter bridge exists. The
 * bridge also tells the reporter's name, which changes the tooltip.
 */
import { BugIcon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import { getReporterBridge } from '../account/reporter-bridge'
import { requestBugReport } from '../report/report-request'
import { Button } from '../shell/ui/button'
import { Tip } from '../shell/ui/tip'

const shortcut = /mac/i.test(navigator.platform) ? ' (⌘⇧G)' : ''

export function HomeReportBugButton() {
  const [reporter, setReporter] = useState<string | null>(null)
  // The subscription's result is the cleanup. Until a name arrives, the tooltip shows the general
  // text.
  useEffect(() => getReporterBridge()?.onReporterChanged(({ name }) => setReporter(name)), [])
  if (!getReporterBridge()) return null
  return (
    <Tip text={`${reporter ? `Reporting as ${reporter}` : 'Report a bug in Tavrix'}${shortcut}`}>
      <Button variant="ghost" size="icon" aria-label="Report Bug" onClick={requestBugReport}>
        <BugIcon size={18} />
      </Button>
    </Tip>
  )
}
