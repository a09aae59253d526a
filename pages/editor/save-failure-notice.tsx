import { useEffect } from 'react'
import { toast } from 'sonner'
import { useI18n } from '../shell/i18n'
import { useSession } from './editor'

const NOTICE_ID = 'save-failure'

/** Stands for as long as the last changes are nowhere but in this window. */
export function SaveFailureNotice() {
  const { t } = useI18n()
  const reason = useSession(({ saveFailure }) => saveFailure)
  useEffect(() => {
    if (reason === null) return
    toast.error(t('editor.saving.failed'), { id: NOTICE_ID, description: reason, duration: Infinity, dismissible: false })
    return () => void toast.dismiss(NOTICE_ID)
  }, [reason, t])
  return null
}
