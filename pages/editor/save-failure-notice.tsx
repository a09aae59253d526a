import { useEffect } from 'react'
import { toast } from 'sonner'
import { useStore } from 'zustand'
import { useI18n } from '../shell/i18n'
import { unstoredWork } from '../shell/unstored-work'

const NOTICE_ID = 'save-failure'

/** Stands for as long as the last changes are nowhere but in this window. */
export function SaveFailureNotice() {
  const { t } = useI18n()
  const reason = useStore(unstoredWork, (works) => Object.values(works).find((state) => state !== true) ?? null)
  useEffect(() => {
    if (reason === null) return
    toast.error(t('editor.saving.failed'), { id: NOTICE_ID, description: reason, duration: Infinity, dismissible: false })
    return () => void toast.dismiss(NOTICE_ID)
  }, [reason, t])
  return null
}
