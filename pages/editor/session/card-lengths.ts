import { cardHasContent, clampCardDuration, type IntroOutroConfig, type IntroOutroSide } from '../../model/cards'
import type { CardLengths } from '../transport/film-steps'

interface CardState {
  document: { introOutro: IntroOutroConfig }
  /** By path, as they become known. */
  cardClipLengthsMs: Readonly<Record<string, number>>
}

/** A card is as long as it is set to be, a film of the user's plays whole. */
export function cardLengthsOf({ document: { introOutro }, cardClipLengthsMs }: CardState): CardLengths {
  const lengthOf = (side: IntroOutroSide) => {
    if (!cardHasContent(side, introOutro.logoDataUrl)) return 0
    return side.mode === 'video' ? (cardClipLengthsMs[side.videoPath] ?? 0) : clampCardDuration(side)
  }
  return { introMs: lengthOf(introOutro.intro), outroMs: lengthOf(introOutro.outro) }
}
