/*
 * Offers to bring a cut or paced video back to the original, and afterwards confirms it with the
 * new length. The film's state decides between offer and confirmation, while the confirmation's
 * text is kept locally.
 */
import { ArrowCounterClockwiseIcon, CheckIcon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import { Button } from '../../shell/ui/button'
import { Tip } from '../../shell/ui/tip'
import { useFilm, useNarration, useNarrationPanel, useTexts } from '../panel-context'
import { formatDurationShort } from '../wording'

/** The way back from a paced or cut video, and word of having gone it. */
export function ResetStrip() {
  const { editor } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  const t = useTexts()
  const isOffered = useFilm(({ isCutOrPaced }) => isCutOrPaced)
  const [notice, setNotice] = useState<{ text: string; of: typeof work } | null>(null)

  // Once the video is edited anew, it is no longer the original one.
  useEffect(() => {
    if (isOffered) setNotice(null)
  }, [isOffered])

  if (isOffered) {
    const reset = () => {
      // The reset must come first: the length and the check for a narration below are read from
      // the editor as the reset leaves it.
      editor.resetToOriginal()
      work.setVoice({ pacing: null })
      const moved = editor.narrationOnTimeline ? ` ${t('studio.narrationMoved')}` : ''
      setNotice({ text: t('studio.wasReset', { length: formatDurationShort(editor.videoDurationSec * 1000) }) + moved, of: work })
    }
    return (
      <div className="flex items-center justify-between gap-2 border-b px-4 py-2 text-xs text-muted-foreground">
        {t('studio.isEdited')}
        <Tip text={t('studio.resetHint')}>
          <Button variant="secondary" size="sm" onClick={reset}><ArrowCounterClockwiseIcon size={13} />{t('studio.reset')}</Button>
        </Tip>
      </div>
    )
  }
  // The notice counts only for the work it was made in, so switching to another recording hides
  // it. With no notice, undefined differs from work as well, and one test covers both cases.
  if (notice?.of !== work) return null
  return (
    <p role="status" className="flex gap-2 border-b px-4 py-2.5 text-xs leading-snug text-muted-foreground">
      <CheckIcon size={14} weight="bold" className="shrink-0 text-success" />
      {notice.text}
    </p>
  )
}
