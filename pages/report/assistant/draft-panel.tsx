/*
 * Shows the draft for a last look, with the known issue, the severity and the number of
 * attachments around it. The text is the sheet's description itself and not a copy. Edits go
 * through the conversation, which stops the countdown before it writes them to the sheet.
 */
import { Textarea } from '../../shell/ui/fields'
import { beginAtEnd } from '../begin-at-end'
import { useReport, type ReportSheet } from '../report-sheet'
import { SeverityRow } from '../severity-row'
import { KnownIssueCard } from './chat-lines'
import { useConversation, type Conversation } from './conversation'

/** The report as it will be sent. */
export function DraftPanel({ sheet, conversation }: { sheet: ReportSheet; conversation: Conversation }) {
  const issue = useConversation(conversation, (state) => state.knownIssue)
  // The severity row is hidden while the countdown runs and comes back when it is stopped.
  const isCounting = useConversation(conversation, (state) => state.countdown !== null)
  const description = useReport(sheet, (state) => state.description)
  const isBug = useReport(sheet, (state) => state.kind === 'BUG')
  // Counts all attachments, including those the assistant doesn't read.
  const attachments = useReport(sheet, (state) => state.screenshots.length + state.files.length)
  // For a related issue 12 this reads "What we'll add to #12 as a related request".
  const label = issue ? `What we'll add to #${issue.number}${issue.kind === 'related' ? ' as a related request' : ''}` : 'Your report'
  return (
    <section className="grid grid-cols-1 gap-3 rounded-xl border border-accent/60 p-3">
      <label htmlFor="report-draft" className="text-xs font-medium text-muted-foreground">{label} · edit anything</label>
      {issue && <KnownIssueCard issue={issue} isFull />}
      <Textarea
        id="report-draft"
        ref={beginAtEnd}
        rows={6}
        value={description}
        onChange={(event) => conversation.editDraft(event.target.value)}
        className="min-h-30 resize-y"
      />
      {isBug && !isCounting && <SeverityRow sheet={sheet} />}
      {attachments > 0 && <p className="text-xs text-muted-foreground">{attachments} {attachments === 1 ? 'attachment' : 'attachments'} will be sent with this.</p>}
    </section>
  )
}
