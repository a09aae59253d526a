import { toast } from 'sonner'
import { failureText } from '../../bridge/error-text'
import { pageObjects } from './page-objects'

/** Asks the user. False when the recordings go on into the folder of before, which is told unless the user wants that. */
export async function chooseRecordingsFolder(): Promise<boolean> {
  const answer = await pageObjects.appApi?.chooseRecordingsDirectory()
  if (answer && !answer.success && !answer.canceled) toast.error(failureText(answer, 'Failed to set recordings folder'))
  return answer?.success ?? false
}
