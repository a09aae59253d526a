import { classes } from './classes'

/** Turns while something is on its way. */
export const LoadingRing = ({ className }: { className?: string }) => (
  <span className={classes('size-6 animate-spin rounded-full border-2 border-border-strong border-t-accent-text [animation-duration:0.9s]', className)} />
)
