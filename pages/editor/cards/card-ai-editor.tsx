/*
 * Lets a user have a card designed by a chat assistant, with the clipboard as the only link
 * between the two. Copying gathers what is known of the uploaded music and the logo's colour,
 * builds the prompt from it and writes it out. Applying parses the pasted answer and hands the
 * design to the parent through `setSide`. The card itself belongs to the parent; only the pasted
 * text and the messages live here.
 */
import { CheckIcon, CopyIcon } from '@phosphor-icons/react'
import { useState } from 'react'
import { parsePastedCardDesign } from '../../cards/card-design'
import { buildCardDesignPrompt } from '../../cards/design-prompt'
import { analyzeMusicEnergy } from '../../cards/music-energy'
import type { IntroOutroSide } from '../../model/cards'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { Textarea } from '../../shell/ui/fields'
import { useCopied } from '../../shell/use-copied'
import { sampleLogoDominantColor } from './logo-colours'

export interface CardAiEditorProps {
  side: IntroOutroSide
  setSide: (changes: Partial<IntroOutroSide>) => void
  logoDataUrl: string
}

/** A design by any chat assistant: the prompt goes out by the clipboard, and the answer comes back by it. */
export function CardAiEditor({ side, setSide, logoDataUrl }: CardAiEditorProps) {
  const [pasted, setPasted] = useState('')
  // Null until something is applied, and again after a reset, so that no message shows.
  const [outcome, setOutcome] = useState<'applied' | 'unreadable' | null>(null)
  const [isCopied, tellCopied] = useCopied()
  // Only an uploaded sound is analysed. The empty string for other modes skips both the analysis
  // and the hint about rhythm.
  const musicUrl = side.audio.mode === 'upload' ? side.audio.dataUrl : ''

  const copyPrompt = async () => {
    // Neither result needs the other, so both are worked out at once. The music is null without an
    // upload, but also when the sound could not be read, and the prompt is built all the same.
    const [music, logoColor] = await Promise.all([musicUrl ? analyzeMusicEnergy(musicUrl) : null, logoDataUrl ? sampleLogoDominantColor(logoDataUrl) : null])
    const prompt = buildCardDesignPrompt(side, music, logoColor)
    const host = pageObjects.appApi
    // Both ways end in a plain true or false, with a rejected write counting as false, so
    // `copyPrompt` does not fail on the clipboard.
    const isWritten = host
      ? await host.writeClipboard(prompt).then(({ ok }) => ok, () => false)
      : await navigator.clipboard.writeText(prompt).then(() => true, () => false)
    // The button says "Copied!" only once the text has really been written.
    if (isWritten) tellCopied()
  }
  const apply = () => {
    const design = parsePastedCardDesign(pasted)
    setOutcome(design ? 'applied' : 'unreadable')
    // Unreadable text leaves the card as it is and stays in the field, where it can be corrected.
    // The field is emptied only after a design was applied.
    if (!design) return
    setSide(design)
    setPasted('')
  }

  return (
    <>
      <p className="text-xs leading-relaxed text-muted-foreground">
        Copy the prompt, paste it into any AI with your change (e.g. "logo bounces in then spins"), then paste the returned JSON back.
      </p>
      {musicUrl && (
        <p className="text-xs leading-relaxed text-success">
          Your uploaded audio's rhythm will be analyzed and included in the prompt — ask the AI to "sync the logo to the music".
        </p>
      )}
      <div className="flex items-center gap-2">
        <Button variant="outline" onClick={() => void copyPrompt()}>
          {isCopied ? <CheckIcon size={15} /> : <CopyIcon size={15} />}
          {isCopied ? 'Copied!' : 'Copy AI prompt'}
        </Button>
        {side.customAnimation && (
          <>
            <span className="ml-auto text-xs font-medium text-accent-text">Custom active</span>
            <Button variant="ghost" size="sm" onClick={() => {
              // Clearing `customAnimation` also removes this button and its label, as both show
              // only while it is set. This change names no other field of the card.
              setSide({ customAnimation: null })
              // Otherwise "Design applied." would still stand there after the design was taken
              // off.
              setOutcome(null)
            }}>
              Reset to preset
            </Button>
          </>
        )}
      </div>
      <Textarea rows={3} aria-label="Design" placeholder="Paste the AI's JSON here" spellCheck={false} value={pasted} onChange={(event) => setPasted(event.target.value)} />
      <div className="flex items-center gap-3">
        <Button variant="secondary" disabled={!pasted.trim()} onClick={apply}>Apply pasted design</Button>
        <p role="status" data-outcome={outcome} className="text-xs data-[outcome=applied]:text-success data-[outcome=unreadable]:text-warning">
          {outcome === 'applied' && 'Design applied.'}
          {outcome === 'unreadable' && "Couldn't read that — paste the JSON the AI returned."}
        </p>
      </div>
    </>
  )
}
