/*
 * Shows on the bar which repository recordings go to, and opens a searchable list to change it, or
 * an entry for signing in when there is no account. The sign-in status decides which of the two is
 * shown and also drives the loading of the list. Each opening reads both again. A choice is handed
 * to chooseRepository, and the popover closes only if that reports success.
 */
import { CaretUpIcon, GitBranchIcon, SignInIcon } from '@phosphor-icons/react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { AuthStatus, ServiceRepo } from '../../../bridge/service-records'
import { chooseRepository, refreshAuthStatus, signIn, useAuthStatus } from '../../account/auth-status'
import { getReporterBridge } from '../../account/reporter-bridge'
import { repoOwnerName, repoShortName } from '../../account/repository-name'
import { Input } from '../../shell/ui/fields'
import { HudHeading, HudHint, HudMenuItem, HudPopover } from './hud-popover'
import { useLaunchPopoverCoordinator } from './popover-coordinator'
import { useRepositories } from './use-repositories'

/** Where the next recording belongs at the companion service; signed out, the way in. */
export function HudRepoPicker() {
  const status = useAuthStatus()
  const { list, loading, refresh } = useRepositories(status)
  const { isOpen, requestClose } = useLaunchPopoverCoordinator()
  const open = isOpen('wrenlow')
  // An effect event sees the current refresh without being a dependency. Were refresh listed in
  // the effect below, a new function from the hook could start another reading while the popover
  // stays open.
  const readAnew = useEffectEvent(() => {
    void refreshAuthStatus()
    refresh()
  })
  // Also runs on mounting, where it does nothing as long as the popover is closed.
  useEffect(() => {
    if (open) readAnew()
  }, [open])
  // Without the bridge there is nothing to connect to, so no button is drawn. The return has to
  // follow the hooks, whose number and order must not vary between renders.
  if (!getReporterBridge()) return null

  // A tester counts as an account even when not logged in. A status that is still missing is
  // treated like being signed out, so "Connect Wrenlow" is shown until it arrives.
  const account = status && (status.loggedIn || status.tester) ? status : null
  // For "acme/webapp" the button reads "webapp"; an account without a selected repository gives no
  // short name and falls back to "Select repo".
  const label = account ? repoShortName(account.selectedRepoName) || 'Select repo' : 'Connect Wrenlow'
  // When the choice was not kept the popover stays open, so the user can press again.
  const choose = async (repository: ServiceRepo) => {
    if (await chooseRepository(repository)) requestClose('wrenlow')
  }
  const trigger = (
    <button
      type="button"
      title={label}
      className="group flex h-8 max-w-[180px] min-w-20 items-center gap-1.5 rounded-[10px] border px-2.5 font-medium transition-colors duration-100 hover:bg-muted data-[state=open]:bg-muted"
    >
      <GitBranchIcon size={16} className="shrink-0 text-muted-foreground" />
      <span className="truncate">{label}</span>
      <CaretUpIcon size={12} weight="bold" className="shrink-0 text-faint-foreground transition-transform duration-200 group-data-[state=open]:rotate-180" />
    </button>
  )
  return (
    <HudPopover id="wrenlow" trigger={trigger} label="Recording repo">
      {account
        ? <RepositoryList account={account} repositories={list} loading={loading} onChoose={(repository) => void choose(repository)} />
        : <HudMenuItem icon={<SignInIcon size={18} />} onClick={signIn}>Connect Wrenlow</HudMenuItem>}
    </HudPopover>
  )
}

/**
 * The account is never null here: the picker draws the sign-in entry instead of this list when
 * there is none.
 */
interface RepositoryListProps {
  account: AuthStatus
  repositories: readonly ServiceRepo[]
  loading: boolean
  onChoose: (repository: ServiceRepo) => void
}

/**
 * Rows already known stay visible and usable during loading; just the heading changes. "No repos
 * match" waits until loading is over, since an empty list proves nothing before that. It then also
 * appears for an account that has no repositories at all.
 */
function RepositoryList({ account, repositories, loading, onChoose }: RepositoryListProps) {
  const [search, setSearch] = useState('')
  // An empty search, or one of spaces only, becomes an empty string, which every name includes, so
  // the whole list is shown.
  const query = search.trim().toLowerCase()
  // The owner is part of the full name, so typing "acme" lists everything under that owner.
  const found = repositories.filter(({ fullName }) => fullName.toLowerCase().includes(query))
  return (
    <>
      <p className="truncate px-2.5 pt-2 font-medium">{account.loggedIn ? account.name : account.tester?.name}</p>
      <HudHeading>{loading ? 'Loading repos...' : 'Recording repo'}</HudHeading>
      <div className="px-1 pb-1.5">
        <Input value={search} placeholder="Search repos..." aria-label="Search repos..." onChange={(event) => setSearch(event.target.value)} />
      </div>
      <div className="max-h-60 overflow-y-auto overscroll-contain">
        {found.map((repository) => (
          <HudMenuItem
            key={repository.id}
            selected={repository.id === account.selectedRepoId}
            icon={<GitBranchIcon size={18} />}
            className="h-11"
            onClick={() => onChoose(repository)}
          >
            <span className="block truncate leading-tight">{repoShortName(repository.fullName)}</span>
            {repoOwnerName(repository.fullName) && (
              <span className="block truncate text-[11px] leading-tight font-normal text-muted-foreground">{repoOwnerName(repository.fullName)}</span>
            )}
          </HudMenuItem>
        ))}
        {!loading && found.length === 0 && <HudHint>No repos match</HudHint>}
      </div>
    </>
  )
}
