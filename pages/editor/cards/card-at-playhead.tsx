/*
 * Lays the card that the transport's state holds over the preview, and hands what the card reports
 * back to the transport. While the state has no card, nothing is rendered.
 */
import { useEditor, useSession, useTransport } from '../editor'
import { cardLengthsOf } from '../session/card-lengths'
import type { ShownCard as Card } from '../transport/transport'
import { IntroOutroOverlay } from './intro-outro-overlay'

/** The card at which the film stands, over the preview. */
export function CardAtPlayhead() {
  const card = useTransport((state) => state.card)
  return card && <Overlay card={card} />
}

function Overlay({ card }: { card: Card }) {
  const { band, fromProgress, isPlaying } = card
  const { transport } = useEditor()
  // The band picks the side and its length alike: for `intro` these are `introOutro.intro` and
  // `introMs`.
  const { logoDataUrl, [band]: side } = useSession((state) => state.document.introOutro)
  const durationMs = useSession((state) => cardLengthsOf(state)[`${band}Ms`])
  const volume = useTransport((state) => state.volume)
  // The card object itself serves as the run, so another object starts the playing anew.
  return (
    <IntroOutroOverlay
      key={band}
      side={side}
      logoDataUrl={logoDataUrl}
      durationMs={durationMs}
      volume={volume}
      run={card}
      onProgress={transport.reportCard}
      onEnded={transport.endCard}
      {...(isPlaying ? { startProgress: fromProgress } : { frozenProgress: fromProgress })}
    />
  )
}
