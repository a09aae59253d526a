/*
 * Renders the header item for the MCP server: a robot icon with a status dot as the trigger, and a
 * popover with the address and a copy button. The listening flag alone picks colours and words,
 * and while it is false the address gives way to "not running". The copy button does not depend on
 * it, so the command can be taken in either state.
 */
import { CheckIcon, CopyIcon, RobotIcon } from '@phosphor-icons/react'
import type { McpServerStatus } from '../../bridge/records'
import { pageObjects } from '../shell/page-objects'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { useCopied } from '../shell/use-copied'
import { HoverPopover } from './hover-popover'

/** What makes the server known to a coding agent. */
const mcpAddCommand = (url: string) => `claude mcp add --transport http tavrix ${url}`

export function McpStatusItem({ listening, url }: McpServerStatus) {
  const [copied, tellCopied] = useCopied()
  const command = mcpAddCommand(url)
  // The mark is shown only when the answer says ok; a rejected write is swallowed and leaves the
  // label at "Copy command". Without a host bridge the optional chain stops before then, so a
  // click does nothing.
  const copy = () => void pageObjects.appApi?.writeClipboard(command).then(({ ok }) => ok && tellCopied(), () => {})
  return (
    <HoverPopover
      label={`MCP server ${listening ? 'on' : 'off'}`}
      trigger={(
        <span className="relative">
          <RobotIcon size={18} className={classes(!listening && 'opacity-60')} />
          <span className={classes('absolute -right-0.5 -bottom-0.5 size-2 rounded-full ring-2 ring-surface', listening ? 'bg-success' : 'bg-faint-foreground')} />
        </span>
      )}
    >
      <header className="flex items-baseline justify-between">
        <h2 className="font-semibold">Agent control (MCP)</h2>
        <span className={classes('text-xs', listening ? 'text-success' : 'text-muted-foreground')}>{listening ? 'on' : 'off'}</span>
      </header>
      <p className="mt-1.5 text-xs leading-relaxed text-muted-foreground">
        A coding agent can start and stop recordings, write and voice the narration, and click through Tavrix. Only this computer can reach the server.
      </p>
      <code title={command} className="mt-2.5 block truncate rounded-md bg-muted px-2 py-1.5 font-mono text-xs">{listening ? url : 'not running'}</code>
      <Button variant="outline" size="sm" title={command} className="mt-2.5 w-full" onClick={copy}>
        {copied ? <CheckIcon size={14} weight="bold" /> : <CopyIcon size={14} />}
        {copied ? 'Copied' : 'Copy command'}
      </Button>
    </HoverPopover>
  )
}
