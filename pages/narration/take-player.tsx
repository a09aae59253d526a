/*
 * Plays the current take through an audio element and mirrors the element's events into position,
 * length and button state. The element is the source of truth: button and slider only act on it,
 * and the display follows through report. Playback started elsewhere through the shared ref
 * therefore shows here too.
 */
import { PauseIcon, PlayIcon } from '@phosphor-icons/react'
import { useRef, useState, type RefObject } from 'react'
import { isFiniteNumber } from '../model/values'
import { Button } from '../shell/ui/button'
import { Slider } from '../shell/ui/slider'
import { Failure } from './failure'
import { useNarrationWork, useTexts } from './panel-context'
import { formatMinSec } from './wording'

export interface TakePlayerProps {
  /** For others who play it, too. */
  ref?: RefObject<HTMLAudioElement | null>
  /** Only the sound is there, for others to play. */
  isHidden?: boolean
  /** In seconds, once the file has told it. */
  onLength?: (lengthSec: number) => void
}

/** Plays the voice take by itself. */
export function TakePlayer({ ref, isHidden, onLength }: TakePlayerProps) {
  const own = useRef<HTMLAudioElement>(null)
  // The own ref is created in any case, because hooks may not be called conditionally.
  const audio = ref ?? own
  const t = useTexts()
  const url = useNarrationWork(({ takeUrl }) => takeUrl)
  const [{ atSec, lengthSec, isPlaying }, setHeard] = useState({ atSec: 0, lengthSec: 0, isPlaying: false })
  // Holds the URL that failed instead of a flag, so that a new take under another URL is tried
  // again without a reset.
  const [unplayable, setUnplayable] = useState<string | null>(null)
  if (!url) return null
  if (unplayable === url) return <Failure text={t('take.unplayable')} />
  const report = ({ currentTarget: { currentTime, duration, paused } }: { currentTarget: HTMLAudioElement }) => {
    // The duration is NaN before the metadata has loaded. It then shows as 0, the slider falls
    // back to a maximum of 1, and onLength is not called.
    const isKnown = isFiniteNumber(duration)
    setHeard({ atSec: currentTime, lengthSec: isKnown ? duration : 0, isPlaying: !paused })
    if (isKnown) onLength?.(duration)
  }
  return (
    <div className={isHidden ? 'hidden' : 'flex items-center gap-2.5 rounded-xl bg-muted py-1.5 pr-3 pl-1.5'}>
      <audio
        ref={audio} src={url} preload="metadata" crossOrigin="anonymous" onError={() => setUnplayable(url)}
        onLoadedMetadata={report} onDurationChange={report} onTimeUpdate={report} onPlay={report} onPause={report} onEnded={report}
      />
      <Button
        variant="outline" size="icon" aria-label={t(isPlaying ? 'take.pause' : 'take.play')}
        onClick={() => void (isPlaying ? audio.current?.pause() : audio.current?.play().catch(() => {}))}
      >
        {isPlaying ? <PauseIcon size={14} weight="fill" /> : <PlayIcon size={14} weight="fill" />}
      </Button>
      <Slider
        aria-label={t('take.position')} value={[atSec]} min={0} max={lengthSec || 1} step={0.1}
        onValueChange={([seconds]) => {
          // Only the element is moved; the timeupdate event that follows the seek brings the
          // slider to the new position.
          if (audio.current) audio.current.currentTime = seconds!
        }}
      />
      <span className="shrink-0 text-xs text-muted-foreground tabular">{formatMinSec(atSec)} / {formatMinSec(lengthSec)}</span>
    </div>
  )
}
