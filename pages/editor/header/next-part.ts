import { toast } from 'sonner'
import { errorText } from '../../../bridge/error-text'
import { getReporterBridge } from '../../account/reporter-bridge'
import { pageObjects } from '../../shell/page-objects'
import { reportSlots } from '../../shell/report-slots'

/** The next recording belongs to the same walkthrough: its script goes on where this one ends. */
export async function recordNextPart(byKey: boolean): Promise<void> {
  const answer = await getReporterBridge()?.startNextPart({ script: reportSlots.nextPartScript ?? '' })
    .catch((error: unknown) => ({ ok: false as const, error: errorText(error) }))
  if (answer?.ok) await pageObjects.appApi?.openRecorder(byKey).catch(() => {})
  else toast.error(answer?.error || 'Couldn’t start the next part.')
}
