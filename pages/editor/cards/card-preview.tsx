import { PlayIcon, StopIcon } from '@phosphor-icons/react'
import { useEffect } from 'react'
import { clampCardDuration, type IntroOutroSide } from '../../model/cards'
import { clampUnit } from '../../model/values'
import { IntroOutroCardCanvas } from './card-canvas'
import { useCardArt } from './use-card-art'

/** Where every animation has brought in all of the card, and none has begun to take it away. */
const allThere = 0.7

export interface IntroOutroCardPreviewProps {
  side: IntroOutroSide
  logoDataUrl: string
  /** The film's width by its height. */
  frameRatio: number
  /** Which run of the card this is; null while it stands still. */
  run: number | null
  onPlay: () => void
  onStop: () => void
}

/** The card that is being designed. */
export function IntroOutroCardPreview({ side, logoDataUrl, frameRatio, run, onPlay, onStop }: IntroOutroCardPreviewProps) {
  const hasLogo = useCardArt(logoDataUrl)?.logo != null
  const isPlaying = run !== null
  useSound(side, run)
  const Icon = isPlaying ? StopIcon : PlayIcon
  const isEmpty = !logoDataUrl && !side.text.brandName && !side.text.tagline
  return (
    <div
      className="relative mx-auto w-full shrink-0 overflow-hidden rounded-xl ring-1 ring-foreground/10"
      style={{ aspectRatio: frameRatio, maxWidth: `${55 * frameRatio}vh` }}
    >
      <IntroOutroCardCanvas
        side={side}
        logoDataUrl={logoDataUrl}
        durationMs={clampCardDuration(side)}
        run={run}
        frozenProgress={isPlaying ? undefined : allThere}
        onEnded={onStop}
      />
      {isEmpty && <p className="absolute inset-0 grid place-content-center text-white/70">Add a logo or a brand name to begin</p>}
      <button
        type="button"
        title={!isPlaying && !hasLogo ? 'Plays once there is a logo. Until then, choose an animation to see it.' : undefined}
        aria-label={isPlaying ? 'Stop preview' : 'Play preview'}
        disabled={!isPlaying && !hasLogo}
        className="absolute right-2.5 bottom-2.5 grid size-9 place-items-center rounded-full bg-black/55 text-white transition-colors hover:bg-black/75 disabled:opacity-40"
        onClick={isPlaying ? onStop : onPlay}
      >
        <Icon size={15} weight="fill" />
      </button>
    </div>
  )
}

/** The uploaded sound begins with each run, and ends with it. */
function useSound({ audio: { mode, dataUrl, volume } }: IntroOutroSide, run: number | null): void {
  useEffect(() => {
    if (run === null || mode !== 'upload' || !dataUrl) return
    const sound = new Audio(dataUrl)
    sound.volume = clampUnit(volume)
    sound.play().catch(() => {})
    return () => sound.pause()
  }, [run, mode, dataUrl, volume])
}
