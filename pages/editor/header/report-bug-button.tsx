/*
 * A toolbar button that asks for a bug report, with an English name as the fallback for its
 * translation.
 */
import { BugIcon } from '@phosphor-icons/react'
import { requestBugReport } from '../../report/report-request'
import { useI18n } from '../../shell/i18n'
import { ToolButton } from '../toolbar/tool-button'

export function ReportBugButton() {
  const { t } = useI18n()
  return <ToolButton name={t('editor.feedback.reportIssue', 'Report a bug')} icon={<BugIcon size={17} />} onClick={requestBugReport} />
}
