/*
 * Describes the intro and outro cards to the timeline, with their lengths, labels and actions.
 * Enabling and disabling go through the document's introOutro settings, while playing goes to the
 * transport and editing to the card studio.
 */
import { useMemo } from 'react'
import type { Bookends, BookendSide } from '../../timeline/bookends'
import { useEditor, useSession } from '../editor'
import { cardLengthsOf } from '../session/card-lengths'
import type { CardBand } from '../../model/cards'

/** The cards as the timeline shows them, and what can be done with them there. */
export function useBookends(): Bookends {
  const editor = useEditor()
  // Taken as two plain numbers, which compare by value, so the memo is rebuilt only when a length
  // or the editor changes.
  const introMs = useSession((state) => cardLengthsOf(state).introMs)
  const outroMs = useSession((state) => cardLengthsOf(state).outroMs)
  return useMemo(() => {
    const { session, transport } = editor
    const setEnabled = (band: CardBand, enabled: boolean) => {
      // Read at the click, so that the spread keeps the other card and this card's remaining
      // settings as they are then.
      const { introOutro } = session.state.document
      session.change({ introOutro: { ...introOutro, [band]: { ...introOutro[band], enabled } } })
    }
    // A length of 2500 ms gives the label "Intro 2.5s".
    const side = (band: CardBand, name: string, lengthMs: number): BookendSide => ({
      label: `${name} ${(lengthMs / 1000).toFixed(1)}s`,
      onPlay: () => transport.playCard(band),
      onEdit: () => editor.openCardStudio(band),
      onDelete: () => setEnabled(band, false),
    })
    const add = (band: CardBand) => {
      setEnabled(band, true)
      editor.openCardStudio(band)
    }
    return {
      leadInMs: introMs,
      tailMs: outroMs,
      intro: side('intro', 'Intro', introMs),
      outro: side('outro', 'Outro', outroMs),
      onAddIntro: () => add('intro'),
      onAddOutro: () => add('outro'),
    }
  }, [editor, introMs, outroMs])
}
