import { CircleNotchIcon } from '@phosphor-icons/react'
import { useEffect } from 'react'
import { toast } from 'sonner'
import { useI18n } from '../shell/i18n'
import { useSession } from './editor'

/** Most takes are whole before anybody could read this. */
const NOTICED_MS = 1500
const NOTICE_ID = 'arriving-parts'

/** Tells what of the recording is still being stored. */
export function ArrivingNotice() {
  const { t } = useI18n()
  const text = useSession(({ arriving }) => arriving.length > 1 ? 'both' : (arriving[0] ?? null))
  useEffect(() => {
    if (!text) return
    const icon = <CircleNotchIcon size={18} className="animate-spin text-accent-text" />
    const timer = setTimeout(() => void toast(t(`editor.arriving.${text}`), { id: NOTICE_ID, duration: Infinity, icon }), NOTICED_MS)
    return () => {
      clearTimeout(timer)
      toast.dismiss(NOTICE_ID)
    }
  }, [text, t])
  return null
}
