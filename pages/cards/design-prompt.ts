import type { IntroOutroSide } from '../model/cards'
import { cardAnimationOf } from './card-design'
import type { MusicEnergyProfile } from './music-energy'

/** The text that asks any chat assistant for a card's design. The colour is the logo's, as #rrggbb. */
export function buildCardDesignPrompt(side: IntroOutroSide, _music: MusicEnergyProfile | null, _logoColor: string | null): string {
  const { background, text, layout, logoContainer, logoPadding, size, position, durationMs } = side
  const { id: _id, ...animation } = cardAnimationOf(side)
  const current = { background, text, layout, logoContainer, logoPadding, size, position, durationMs, animation }
  return JSON.stringify(current, null, 2)
}
