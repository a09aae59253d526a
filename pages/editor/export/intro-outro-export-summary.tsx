/*
 * Shows the intro and outro as two tiles, each with a status line, a switch and a button that
 * opens the studio on that side. It holds no state: the config comes from the parent, a switch
 * passes a changed copy to onChange, and the tiles follow once the parent renders with it.
 */
import { FilmSlateIcon } from '@phosphor-icons/react'
import { cardHasContent, type IntroOutroConfig, type CardBand } from '../../model/cards'
import { Button } from '../../shell/ui/button'
import { Switch } from '../../shell/ui/switch'

const sides: readonly CardBand[] = ['intro', 'outro']

/**
 * The logo sits beside the two sides in the config, so it is split off here and judged together
 * with the one side asked for. Off wins over everything else, even over a clip already chosen.
 */
function statusOf({ logoDataUrl, ...config }: IntroOutroConfig, name: CardBand): string {
  const side = config[name]
  if (!side.enabled) return 'Off'
  if (side.mode === 'video') return side.videoPath ? 'Video clip' : 'Video (no clip)'
  // With a durationMs of 2500 the line ends in "2.5s"; a card without content names what it needs
  // instead.
  return cardHasContent(side, logoDataUrl) ? `${side.preset} · ${(side.durationMs / 1000).toFixed(1)}s` : 'Needs logo/text'
}

export interface IntroOutroExportSummaryProps {
  config: IntroOutroConfig
  onChange: (config: IntroOutroConfig) => void
  onOpenStudio: (side: CardBand) => void
}

/** What stands before and after the film, and the way to where it is designed. */
export function IntroOutroExportSummary({ config, onChange, onOpenStudio }: IntroOutroExportSummaryProps) {
  // A switch copies both the config and its own side, so the other side and the logo stay as they
  // were.
  return (
    <section aria-label="Intro / Outro" className="grid gap-1.5">
      <h3 className="text-xs font-medium text-muted-foreground">Intro / Outro</h3>
      <div className="grid grid-cols-2 gap-2">
        {sides.map((side) => (
          <div key={side} className="flex items-center rounded-lg bg-muted pr-2.5">
            <button type="button" onClick={() => onOpenStudio(side)} className="grid min-w-0 flex-1 rounded-lg px-2.5 py-1.5 text-left capitalize">
              <span className="font-medium">{side}</span>
              <span className="tabular truncate text-[11px] text-muted-foreground">{statusOf(config, side)}</span>
            </button>
            <Switch
              aria-label={`Enable ${side}`}
              checked={config[side].enabled}
              onCheckedChange={(enabled) => onChange({ ...config, [side]: { ...config[side], enabled } })}
            />
          </div>
        ))}
      </div>
      <Button variant="secondary" size="sm" onClick={() => onOpenStudio('intro')}>
        <FilmSlateIcon size={15} />
        Open Intro Studio
      </Button>
    </section>
  )
}
