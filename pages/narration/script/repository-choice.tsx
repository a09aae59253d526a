import { useEffect, useState } from 'react'
import type { ServiceRepo } from '../../../bridge/service-records'
import { chooseRepository } from '../../account/auth-status'
import { pageObjects } from '../../shell/page-objects'
import { LabelledSelect } from '../labelled-select'
import { useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'

/**
 * Scripts are written for a repository, which is chosen in the recording bar. Who has not done so chooses it here: the way back to the
 * bar would cost this recording its steps.
 */
export function RepositoryChoice() {
  const { narration } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  const access = useNarration((state) => state.access)
  const isWriting = useNarrationWork(({ writing }) => writing.isWriting)
  const [repositories, setRepositories] = useState<readonly ServiceRepo[]>([])
  const t = useTexts()
  useEffect(() => {
    if (access?.ok && access.repoId === null) void pageObjects.wrenlow?.getRepos?.().then(setRepositories, () => {})
  }, [access])
  // Once offered it stays, for a second thought.
  if (!access?.ok || repositories.length === 0) return null

  const choose = async (id: string) => {
    if (!await chooseRepository(repositories.find((repository) => repository.id === id)!)) return
    narration.store.setState({ access: { ...access, repoId: id } })
    work.setWriting({ error: null })
  }
  return (
    <LabelledSelect
      label={t('script.repository')} placeholder={t('script.selectRepository')} value={access.repoId ?? ''} disabled={isWriting} className="col-span-2"
      options={repositories.map(({ id, fullName }) => ({ value: id, label: fullName }))}
      onChange={(id) => void choose(id)}
    />
  )
}
