import { AccountMenu } from '../account/account-menu'
import { useNarration, useTexts } from './panel-context'

/** Why the AI does nothing for whoever sits here, and the way to change it. */
export function AccessNotice() {
  const access = useNarration((state) => state.access)
  const t = useTexts()
  if (!access || access.ok) return null
  return (
    <div className="flex flex-wrap items-center justify-between gap-x-2 gap-y-1 rounded-xl bg-muted px-3 py-2 text-xs leading-snug">
      {access.reason === 'signed-out' ? <>{t('script.needsLogin')}<AccountMenu size="sm" /></> : access.error}
    </div>
  )
}
