import type { ReactNode } from 'react'
import { useI18n } from '../shell/i18n'

/** A group of settings under its name. */
export function SectionBlock({ title, onReset, children }: { title: string; onReset?: () => void; children: ReactNode }) {
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <BlockHeading title={title}>{onReset && <ResetButton onClick={onReset} />}</BlockHeading>
      {children}
    </section>
  )
}

export function BlockHeading({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <div className="flex h-6 items-center justify-between">
      <h3 className="text-[13px] font-semibold">{title}</h3>
      {children}
    </div>
  )
}

function ResetButton({ onClick }: { onClick: () => void }) {
  const { t } = useI18n()
  return <TextButton onClick={onClick}>{t('common.actions.reset')}</TextButton>
}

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
