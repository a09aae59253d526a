import { motion } from 'motion/react'
import { Toolbar } from 'radix-ui'
import { useI18n } from '../../shell/i18n'
import { useEditor, useSession } from '../editor'
import { sections } from './sections'

/** Chooses which settings stand beside the preview. */
export function SettingsRail() {
  const { session } = useEditor()
  const { t } = useI18n()
  const active = useSession((state) => state.activeSection)
  return (
    <Toolbar.Root orientation="vertical" aria-label="Settings" className="flex w-18 shrink-0 flex-col gap-1 border-r bg-surface p-1.5">
      {sections.map(({ id, icon: Icon, label }) => (
        <Toolbar.Button
          key={id}
          data-testid={`rail-section-${id}`}
          aria-pressed={id === active}
          className="relative flex h-14 flex-col items-center justify-center gap-1 rounded-xl text-[11px] font-medium text-muted-foreground transition-colors duration-140 hover:text-foreground aria-pressed:text-foreground"
          onClick={() => session.store.setState({ activeSection: id })}
        >
          {id === active && <motion.span layoutId="rail-highlight" transition={{ type: 'spring', stiffness: 450, damping: 35 }} className="absolute inset-0 rounded-xl bg-muted" />}
          <Icon size={20} weight={id === active ? 'fill' : 'regular'} className="relative" />
          <span className="relative">{t(label)}</span>
        </Toolbar.Button>
      ))}
    </Toolbar.Root>
  )
}
