/*
 * Offers to let the video follow the current take when the take's timing names moments and the
 * film can be paced. The button hands the take to followTake and then opens step 3.
 */
import { Button } from '../../shell/ui/button'
import { useFilm, useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'
import { placeOfTake } from '../placed-take'
import { followTake, namesMoments } from '../voice/pace-video'

/** A take that came while something else was shown has left the video alone, and what was paced can be taken back. */
export function PaceStrip() {
  const { narration } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  const isTied = useNarrationWork(({ draft, voice }) => draft.timing !== null && namesMoments(draft.timing) && !voice.isGenerating)
  const { isPlaced } = placeOfTake(useNarrationWork((state) => state), useFilm(({ narrationOnTimeline }) => narrationOnTimeline))
  const isPacedOrCut = useFilm((film) => film.isPaced || film.isCutOrPaced)
  const canBePaced = useFilm((film) => film.canBePaced)
  const t = useTexts()
  // Being placed hides the strip only while the film is paced or cut. After a reset it shows
  // again, even with the take still on the timeline.
  if (!isTied || !canBePaced || (isPlaced && isPacedOrCut)) return null
  const follow = () => {
    followTake(narration, work)
    narration.openStudio(3)
  }
  return (
    <div role="status" className="flex items-center justify-between gap-2 border-b bg-warning/10 px-4 py-2 text-xs">
      {t('voice.notFollowed')}
      <Button variant="secondary" size="sm" onClick={follow}>{t('voice.follow')}</Button>
    </div>
  )
}
