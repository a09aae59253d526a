/*
 * Draws the vertical bar of buttons that switches the side panel between groups of settings.
 * Built-in sections and panels contributed by extensions are first brought to one common entry
 * shape, then rendered by the same loop. A click only tells the session which section to show; the
 * highlight comes back through the session's active section, so the session's store alone holds
 * the choice.
 */
import { motion } from 'motion/react'
import { Toolbar } from 'radix-ui'
import type { ReactNode } from 'react'
import { ExtensionIcon } from '../../panels/extensions/extension-icon'
import { extensionSectionId } from '../../panels/extensions/extension-settings'
import { useExtensionHost } from '../../panels/extensions/use-extension-host'
import { isExtensionSection, type PanelSection } from '../../panels/settings-section'
import { useI18n } from '../../shell/i18n'
import { useEditor, useSession } from '../editor'
import { sections } from './sections'

interface RailEntry {
  id: PanelSection
  label: string
  icon: (isActive: boolean) => ReactNode
}

/** However far the others were scrolled. */
const bringIntoView = (entry: HTMLElement | null) => entry?.scrollIntoView({ block: 'nearest' })

/** Chooses which settings stand beside the preview. */
export function SettingsRail() {
  const { session } = useEditor()
  const { t } = useI18n()
  const active = useSession((state) => state.activeSection)
  const host = useExtensionHost()
  const own = sections.map(({ id, icon: Icon, label }): RailEntry =>
    ({ id, label: t(label), icon: (isActive) => <Icon size={20} weight={isActive ? 'fill' : 'regular'} /> }))
  // A panel that names a parent section gets no button of its own here. With nine built-in
  // sections and two panels that pass, the rail has eleven buttons: eight built-in ones, the two
  // panels, then the last built-in one.
  const contributed = host.getSettingsPanels().filter(({ panel }) => !panel.parentSection).map((each): RailEntry => {
    const extension = host.getActiveExtensions().find(({ manifest }) => manifest.id === each.extensionId)
    return {
      id: extensionSectionId(each),
      label: String(each.panel.label),
      // Without an active extension of that id, the icon is undefined and the folder an empty
      // string, so the button is still drawn.
      icon: () => <ExtensionIcon icon={extension && each.panel.icon} folder={extension?.path ?? ''} size={20} />,
    }
  })
  // Where extensions are switched comes last, after what they bring.
  const entries = [...own.slice(0, -1), ...contributed, ...own.slice(-1)]
  // The scrolling ref is one function declared outside the component, so React calls it when a
  // button becomes the active one, and with null when it stops being so. Written inline it would
  // be a new function each time and would scroll on every render.
  return (
    <Toolbar.Root orientation="vertical" aria-label="Settings" className="flex w-19 shrink-0 flex-col gap-0.5 overflow-x-hidden overflow-y-auto border-r [scrollbar-width:thin] bg-surface px-1 py-1.5">
      {entries.map(({ id, label, icon }) => (
        <Toolbar.Button
          key={id}
          ref={id === active ? bringIntoView : undefined}
          data-testid={`rail-section-${id}`}
          aria-pressed={id === active}
          title={isExtensionSection(id) ? label : undefined}
          className="relative flex min-h-9.5 shrink basis-14 flex-col items-center justify-center gap-[min(4px,10%)] rounded-xl text-[11px] font-medium text-muted-foreground transition-colors duration-140 hover:text-foreground aria-pressed:text-foreground"
          onClick={() => session.show(id)}
        >
          {id === active && <motion.span layoutId="rail-highlight" transition={{ type: 'spring', stiffness: 450, damping: 35 }} className="absolute inset-0 rounded-xl bg-muted" />}
          <span className="relative">{icon(id === active)}</span>
          <span className="relative max-w-full truncate">{label}</span>
        </Toolbar.Button>
      ))}
    </Toolbar.Root>
  )
}
