/*
 * Shows a button that files the open recording's script, and a link to the issue in its place once
 * there is a url. The button is disabled while an issue is being created, while the script is
 * blank and without access. createIssue writes its outcome to the work's issue state, from which
 * this component renders again.
 */
import { ArrowSquareOutIcon, GithubLogoIcon } from '@phosphor-icons/react'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { Failure } from '../failure'
import { useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'
import { createIssue } from './create-issue'

/** Files the recording as an issue, and leads to it afterwards. */
export function IssueButton() {
  const { narration } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  const access = useNarration((state) => state.access)
  const isBlank = useNarrationWork(({ draft }) => draft.script.trim() === '')
  const { isCreating, url, error } = useNarrationWork(({ issue }) => issue)
  const t = useTexts()
  if (url) {
    return (
      <Button variant="outline" role="link" onClick={() => void pageObjects.appApi?.openExternalUrl(url).catch(() => {})}>
        <ArrowSquareOutIcon size={15} />{t('issue.created')}
      </Button>
    )
  }
  const isAllowed = access?.ok === true
  const isEnabled = !isCreating && !isBlank && isAllowed
  // Access comes first: no answer yet or signed-out asks for a login, another refusal says that it
  // is not allowed, and only with access is the script asked for.
  const hint = isAllowed ? 'issue.needsScript' : access && access.reason !== 'signed-out' ? 'issue.notAllowed' : 'issue.needsLogin'
  return (
    <>
      <Button variant="outline" disabled={!isEnabled} onClick={() => void createIssue(narration, work)}>
        <GithubLogoIcon size={16} />{t(isCreating ? 'issue.creating' : 'issue.create')}
      </Button>
      {!isEnabled && !isCreating && <p className="text-center text-xs leading-snug text-muted-foreground">{t(hint)}</p>}
      <Failure text={error} />
    </>
  )
}
