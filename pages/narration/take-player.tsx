import { PauseIcon, PlayIcon } from '@phosphor-icons/react'
import { useState, type Ref } from 'react'
import { isFiniteNumber } from '../model/values'
import { Button } from '../shell/ui/button'
import { Slider } from '../shell/ui/slider'
import { useNarrationWork, useTexts } from './panel-context'
import { formatMinSec } from './wording'

export interface TakePlayerProps {
  ref?: Ref<HTMLAudioElement>
  /** Only the sound is there, for others to play. */
  isHidden?: boolean
  /** In seconds, once the file has told it. */
  onLength?: (lengthSec: number) => void
}

/** Plays the voice take by itself. */
export function TakePlayer({ ref, isHidden, onLength }: TakePlayerProps) {
  const t = useTexts()
  const url = useNarrationWork(({ takeUrl }) => takeUrl)
  const [{ atSec, lengthSec, isPlaying }, setHeard] = useState({ atSec: 0, lengthSec: 0, isPlaying: false })
  const [audio, setAudio] = useState<HTMLAudioElement | null>(null)
  if (!url) return null
  const report = ({ currentTarget: { currentTime, duration, paused } }: { currentTarget: HTMLAudioElement }) => {
    const isKnown = isFiniteNumber(duration)
    setHeard({ atSec: currentTime, lengthSec: isKnown ? duration : 0, isPlaying: !paused })
    if (isKnown) onLength?.(duration)
  }
  return (
    <div className={isHidden ? 'hidden' : 'flex items-center gap-2.5 rounded-xl bg-muted py-1.5 pr-3 pl-1.5'}>
      <audio
        ref={(element) => {
          setAudio(element)
          if (typeof ref === 'function') return ref(element)
          if (ref) ref.current = element
        }}
        src={url} preload="metadata"
        onLoadedMetadata={report} onDurationChange={report} onTimeUpdate={report} onPlay={report} onPause={report} onEnded={report}
      />
      <Button
        variant="outline" size="icon" aria-label={t(isPlaying ? 'take.pause' : 'take.play')}
        onClick={() => void (isPlaying ? audio?.pause() : audio?.play().catch(() => {}))}
      >
        {isPlaying ? <PauseIcon size={14} weight="fill" /> : <PlayIcon size={14} weight="fill" />}
      </Button>
      <Slider
        aria-label={t('take.position')} value={[atSec]} min={0} max={lengthSec || 1} step={0.1}
        onValueChange={([seconds]) => {
          if (audio) audio.currentTime = seconds!
        }}
      />
      <span className="shrink-0 text-xs text-muted-foreground tabular">{formatMinSec(atSec)} / {formatMinSec(lengthSec)}</span>
    </div>
  )
}
