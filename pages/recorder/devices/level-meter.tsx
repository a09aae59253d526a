/*
 * Draws a level from 0 to 100 as five bars, each lit once the level reaches its threshold. The
 * colour of a lit bar follows from its threshold, not from the level, so a louder sound lights
 * more bars without recolouring the lower ones.
 */
import { classes } from '../../shell/ui/classes'

export const levelMeterBars = [
  { threshold: 10, height: 30 },
  { threshold: 25, height: 45 },
  { threshold: 45, height: 60 },
  { threshold: 65, height: 75 },
  { threshold: 85, height: 90 },
]

/** Grey below the threshold; from calm to too loud above it. */
export function levelBarTone(level: number, threshold: number): string {
  if (level <= 0 || level < threshold) return 'bg-faint-foreground'
  if (threshold > 80) return 'bg-record'
  if (threshold > 60) return 'bg-amber-400'
  return threshold > 40 ? 'bg-blue-500' : 'bg-sky-400'
}

export function LevelMeter({ level, className }: { level: number; className?: string }) {
  return (
    <span aria-hidden className={classes('flex h-6 items-end justify-end gap-[3px]', className)}>
      {levelMeterBars.map(({ threshold, height }) => {
        // The same condition as in levelBarTone, so height and colour change together. Level 50
        // lights the bars for 10, 25 and 45; the other two stay at 15%.
        const lit = level > 0 && level >= threshold
        return (
          <span
            key={threshold}
            className={classes('w-1 rounded-full transition-all duration-100 ease-out', levelBarTone(level, threshold), !lit && 'opacity-40')}
            style={{ height: `${lit ? height : 15}%` }}
          />
        )
      })}
    </span>
  )
}
