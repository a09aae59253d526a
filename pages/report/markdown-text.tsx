/*
 * Turns the assistant's markdown into React elements. The parser makes a tree of blocks, whose
 * components call one another for nested content, and text within a block goes through one
 * component for inline runs. Everything is built as elements and text nodes, never as an HTML
 * string, so tags in the message appear as written unless the parser knows them as a form of its
 * own. The theme is handed down the whole way, because the colours are set as inline styles.
 */
import { Fragment, type CSSProperties, type MouseEvent, type ReactNode } from 'react'
import { pageObjects } from '../shell/page-objects'
import { classes } from '../shell/ui/classes'
import { parseMarkdown, type Block, type ListItem } from './markdown/blocks'
import type { Inline } from './markdown/inline'
import type { WidgetTheme } from './widget-theme'

/** What the assistant says: markdown from outside, of which only known forms become elements. */
export function MarkdownText({ text, theme }: { text: string; theme: WidgetTheme }) {
  return <MarkdownMessage blocks={parseMarkdown(text)} theme={theme} />
}

/**
 * `min-w-0` lets the column become narrower than its content, so wide code and tables scroll
 * within themselves and don't stretch the message.
 */
const column = 'flex min-w-0 flex-col gap-1.5'

/**
 * Calls itself through quotes and list items, which hold blocks of their own. Indexes serve as
 * keys, as blocks have no identity beyond their place.
 */
function MarkdownMessage({ blocks, theme }: { blocks: readonly Block[]; theme: WidgetTheme }) {
  return <div className={column}>{blocks.map((block, index) => <BlockView key={index} block={block} theme={theme} />)}</div>
}

/**
 * For levels 1 and 2; from level 3 on a heading has the size of the text and differs by its
 * weight.
 */
const headingSizes = ['1.15em', '1.08em']

function BlockView({ block, theme }: { block: Block; theme: WidgetTheme }) {
  const framed: CSSProperties = { background: theme.bg, borderColor: theme.border }
  switch (block.kind) {
    case 'code':
      return <pre style={framed} className="overflow-x-auto rounded-md border px-2.5 py-2 font-mono text-xs leading-normal">{block.text}</pre>
    case 'heading':
      // The role and level tell assistive technology what a heading element would, without that
      // element's own styles.
      return (
        <div role="heading" aria-level={block.level} style={{ fontSize: headingSizes[block.level - 1] ?? '1em' }} className="font-bold">
          <MarkdownInline runs={block.content} theme={theme} />
        </div>
      )
    case 'rule':
      return <hr style={{ borderColor: theme.border }} className="my-1" />
    // The added "66" is an alpha of 102 out of 255, or 40%. This needs an accent written as a
    // six-digit hex colour.
    case 'quote':
      return (
        <blockquote style={{ borderColor: `${theme.accent}66`, color: theme.textMuted }} className="border-l-3 pl-2.5">
          <MarkdownMessage blocks={block.blocks} theme={theme} />
        </blockquote>
      )
    case 'table':
      return <TableView table={block} theme={theme} />
    case 'list':
      return <ListView list={block} theme={theme} />
    case 'paragraph':
      // The break goes before each line but the first, so a paragraph neither begins nor ends with
      // an empty line.
      return (
        <p>
          {block.lines.map((line, index) => (
            <Fragment key={index}>{index > 0 && <br />}<MarkdownInline runs={line} theme={theme} /></Fragment>
          ))}
        </p>
      )
  }
}

function TableView({ table: { alignments, header, rows }, theme }: { table: Extract<Block, { kind: 'table' }>; theme: WidgetTheme }) {
  // A column without an alignment gets undefined here, and React then sets no `textAlign`.
  const cell = (index: number): CSSProperties => ({ textAlign: alignments[index], borderColor: theme.border })
  return (
    <div className="overflow-x-auto">
      <table className="border-collapse text-xs *:*:*:border *:*:*:px-2 *:*:*:py-1 *:*:*:align-top">
        <thead>
          <tr>
            {header.map((runs, index) => (
              <th key={index} style={{ ...cell(index), background: theme.bg }} className="font-semibold"><MarkdownInline runs={runs} theme={theme} /></th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, place) => (
            <tr key={place}>{row.map((runs, index) => <td key={index} style={cell(index)}><MarkdownInline runs={runs} theme={theme} /></td>)}</tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

function ListView({ list: { start, items }, theme }: { list: Extract<Block, { kind: 'list' }>; theme: WidgetTheme }) {
  // A null `start` marks a list without numbers; zero is a number like others, hence the
  // comparison with null.
  const List = start === null ? 'ul' : 'ol'
  // Long numbers need room beside the text.
  const indent = start === null ? 2.5 : String(start + items.length).length + 2
  // The width goes by the number after the last one: a list from 98 with three items gives 101,
  // three digits, and so 5ch. A start of 1 is the browser's default and is left out.
  return (
    <List
      start={start === null || start === 1 ? undefined : start}
      style={{ paddingLeft: `${indent}ch` }}
      className={classes('grid gap-[3px]', start === null ? 'list-disc' : 'list-decimal')}
    >
      {items.map((item, index) => <li key={index} className={classes('min-w-0', item.task && 'list-none')}><ItemView item={item} theme={theme} /></li>)}
    </List>
  )
}

function ItemView({ item: { task, first, rest }, theme }: { item: ListItem; theme: WidgetTheme }) {
  // The boxes are characters and not inputs, so they show a task's state but can't be ticked.
  const line = <>{task && (task === 'done' ? '☑ ' : '☐ ')}<MarkdownInline runs={first} theme={theme} /></>
  if (!rest.length) return line
  return <div className={column}>{task && <div>{line}</div>}<MarkdownMessage blocks={rest} theme={theme} /></div>
}

/**
 * Strings go out as text, which React escapes, and need no key. Other runs may hold further runs,
 * so that bold text can contain a link, for instance; code holds plain text alone.
 */
function MarkdownInline({ runs, theme }: { runs: readonly Inline[]; theme: WidgetTheme }): ReactNode {
  return runs.map((run, index) => {
    if (typeof run === 'string') return run
    switch (run.kind) {
      case 'code':
        return <code key={index} style={{ background: theme.bg, borderColor: theme.border }} className="rounded border px-1 font-mono text-[0.92em] wrap-anywhere">{run.text}</code>
      case 'link':
        return <Link key={index} address={run.address} theme={theme}><MarkdownInline runs={run.label} theme={theme} /></Link>
      case 'struck':
        return <s key={index}><MarkdownInline runs={run.content} theme={theme} /></s>
      case 'strong':
        return <strong key={index} className="font-bold"><MarkdownInline runs={run.content} theme={theme} /></strong>
      case 'emphasis':
        return <em key={index}><MarkdownInline runs={run.content} theme={theme} /></em>
    }
  })
}

/** Goes to the system's browser, never into a window of the application. */
function Link({ address, theme, children }: { address: string; theme: WidgetTheme; children: ReactNode }) {
  // Serves the left and the middle button. Without the application's interface the link behaves as
  // in a browser and opens a new tab. With it, the default must be stopped first, or the address
  // would open a second time from here. A failure to open it is ignored.
  const open = (event: MouseEvent) => {
    if (!pageObjects.appApi) return
    event.preventDefault()
    void pageObjects.appApi.openExternalUrl(address).catch(() => {})
  }
  return (
    <a
      href={address}
      target="_blank"
      rel="noopener noreferrer nofollow"
      title={address}
      draggable={false}
      onClick={open}
      onAuxClick={(event) => event.button === 1 && open(event)}
      style={{ textDecorationColor: theme.accent }}
      className="cursor-pointer underline underline-offset-2 wrap-anywhere"
    >
      {children}
    </a>
  )
}
