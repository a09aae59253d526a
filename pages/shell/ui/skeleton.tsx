/*
 * Draws a placeholder box in layers: a background from `variants`, a moving layer from
 * `animations` over it, and on top a centred label and children, if there are any. The layers are
 * positioned absolutely and lend the box no size, so the caller has to give it one.
 */
import type { ComponentProps } from 'react'
import { classes } from './classes'

/**
 * The keys are the type of the `variant` prop, so a new entry here can be used at once.
 */
const variants = {
  default: 'bg-muted',
  glass: 'bg-surface/60 backdrop-blur-md',
  dark: 'bg-[#191d25] text-white',
  subtle: 'bg-foreground/5',
  clip: 'rounded-md bg-accent-soft',
}

/**
 * The gradient is twice as wide as the box, which leaves it room to travel across.
 */
const gleam = 'animate-shimmer bg-[length:200%_100%] bg-no-repeat'
const animations = {
  none: '',
  pulse: 'animate-pulse',
  shimmer: `${gleam} bg-linear-to-r from-transparent via-foreground/8 to-transparent`,
  'shimmer-glass': `${gleam} bg-linear-to-r from-transparent via-white/30 to-transparent`,
  'shimmer-premium': `${gleam} bg-linear-to-r from-transparent via-accent/20 to-transparent`,
}

export interface SkeletonProps extends ComponentProps<'div'> {
  variant?: keyof typeof variants
  animation?: keyof typeof animations
  /**
   * Lit up letter by letter, the third starting after 0.1 s. The letters are hidden from screen
   * readers, so the whole text is given once as `aria-label`.
   */
  label?: string
}

/** Its letters light up one after another. */
export const GlowingText = ({ text }: { text: string }) =>
  [...text].map((letter, place) => (
    <span key={place} aria-hidden className="inline-block animate-letter whitespace-pre" style={{ animationDelay: `${place * 0.05}s` }}>
      {letter}
    </span>
  ))

/** Stands in the place of what is still loading. */
export function Skeleton({ variant = 'default', animation = 'shimmer', label, className, children, ...rest }: SkeletonProps) {
  return (
    <div className={classes('relative overflow-hidden rounded-lg', variants[variant], className)} {...rest}>
      <div aria-hidden className={classes('absolute inset-0', animations[animation])} />
      {(label || children) && (
        <div className="absolute inset-0 flex flex-col items-center justify-center gap-2">
          {label && (
            <span aria-label={label} className="text-xs font-medium text-muted-foreground"><GlowingText text={label} /></span>
          )}
          {children}
        </div>
      )}
    </div>
  )
}
Skeleton.displayName = 'Skeleton'
