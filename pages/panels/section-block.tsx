/*
 * Gives the settings sections a common frame: a labelled section with a heading, an optional badge
 * and an optional Reset. The heading and the text button are exported for use on their own as
 * well.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../shell/i18n'

export interface SectionBlockProps {
  title: string
  /** What stands out of the settings below, at a glance. */
  badge?: string
  /**
   * Without it the heading has no Reset button.
   */
  onReset?: () => void
  children: ReactNode
}

/** A group of settings under its name. */
export function SectionBlock({ title, badge, onReset, children }: SectionBlockProps) {
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <BlockHeading title={title} badge={badge}>{onReset && <ResetButton onClick={onReset} />}</BlockHeading>
      {children}
    </section>
  )
}

/**
 * The children stand at the right end of the heading; the fixed height keeps it equally tall with
 * or without them.
 */
export function BlockHeading({ title, badge, children }: { title: string; badge?: string; children?: ReactNode }) {
  return (
    <div className="flex h-6 items-center justify-between">
      <h3 className="flex items-center gap-2 text-[13px] font-semibold">
        {title}
        {badge && <span className="rounded-full bg-muted px-2 py-0.5 text-[11px] font-medium text-muted-foreground tabular">{badge}</span>}
      </h3>
      {children}
    </div>
  )
}

function ResetButton({ onClick }: { onClick: () => void }) {
  const { t } = useI18n()
  return <TextButton onClick={onClick}>{t('common.actions.reset')}</TextButton>
}

/**
 * `rest` comes last, so a caller's `className` replaces the one here entirely instead of adding to
 * it.
 */
export function TextButton({ children, ...rest }: React.ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className="-mr-1.5 rounded-md px-1.5 py-0.5 text-xs text-muted-foreground transition-colors hover:bg-muted hover:text-foreground aria-pressed:text-accent-text"
      {...rest}
    >
      {children}
    </button>
  )
}
