/*
 * Shows one of two boxes, depending on whether the shared avatar state holds an account: a button
 * to connect, or the account's details with a button to disconnect. Connecting and disconnecting
 * go through the narration's avatars object, and the box changes when that state does. Only the
 * error of the last attempt is kept here.
 */
import { useState } from 'react'
import { Button } from '../../shell/ui/button'
import { Failure } from '../failure'
import { useNarrationPanel, useTexts } from '../panel-context'
import { useAvatars } from './use-avatars'

/** The user's own account at the avatar service, which can pay in place of the key. */
export function AccountBox() {
  const { avatars } = useNarrationPanel().narration
  const account = useAvatars((state) => state.account)
  const isConnecting = useAvatars((state) => state.isConnecting)
  const [error, setError] = useState<string | null>(null)
  const t = useTexts()
  if (!account) {
    const connect = async () => {
      // Clears the earlier failure first, so it is not on show while the new attempt waits. The
      // attempt itself resolves to the next error text, or to null.
      setError(null)
      setError(await avatars.connectAccount())
    }
    return (
      <div className="grid gap-2 rounded-xl border px-3.5 py-3">
        <Button variant="secondary" disabled={isConnecting} onClick={() => void connect()}>
          {isConnecting ? <span role="status">{t('avatar.account.waiting')}</span> : t('avatar.account.connect')}
        </Button>
        <p className="text-xs leading-snug text-muted-foreground">{t('avatar.account.optional')}</p>
        <Failure text={error} />
      </div>
    )
  }
  const { email, plan, creditsRemaining } = account
  // Credits are compared with undefined so that 0 is still told; filter(Boolean) then drops absent
  // parts. The line needs an email or credits to appear, a plan alone does not bring it up.
  const details = [email, plan, creditsRemaining !== undefined && t('avatar.account.credits', { count: creditsRemaining })].filter(Boolean)
  return (
    <div className="grid gap-1 rounded-xl border px-3.5 py-2.5">
      <div className="flex items-center justify-between gap-2">
        <span className="font-medium">{t('avatar.account.connected')}</span>
        <Button variant="ghost" size="sm" className="-mr-1.5" onClick={() => void avatars.disconnectAccount()}>{t('avatar.account.disconnect')}</Button>
      </div>
      {(email || creditsRemaining !== undefined) && <p className="text-xs leading-snug wrap-anywhere select-text">{details.join(' · ')}</p>}
      <p className="text-xs leading-snug text-muted-foreground">{t('avatar.account.pays')}</p>
    </div>
  )
}
