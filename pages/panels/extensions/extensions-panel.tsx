/*
 * Lays out the extensions panel: a header with refresh and folder buttons, and below it a loading
 * ring, an invitation to install or the list of cards. `ExtensionsPanel` calls `useExtensions`
 * once and hands the result down, so header, empty view, cards and dialog all act on the same
 * state. The views only start actions; the hook tells the user about failures, which is why the
 * returned promises are dropped with `void`. The only state kept here is which extension's detail
 * dialog is open.
 */
import { ArrowClockwiseIcon, FolderOpenIcon, PlusIcon, PuzzlePieceIcon } from '@phosphor-icons/react'
import { useState } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import { Button, type ButtonProps } from '../../shell/ui/button'
import { LoadingRing } from '../../shell/ui/loading-ring'
import { Tip } from '../../shell/ui/tip'
import { BlockHeading } from '../section-block'
import { ExtensionCard } from './extension-card'
import { ExtensionDetailDialog } from './extension-detail-dialog'
import { useExtensions, type Extensions } from './use-extensions'

/** Installs, switches and removes extensions. */
export function ExtensionsPanel() {
  const t = useScopedTranslator('extensions')
  // Children must get this object as a prop. A second call of the hook would have its own list and
  // its own busy flags, and would read the folders again.
  const extensions = useExtensions()
  return (
    <section aria-label={t('title')} className="flex flex-col gap-3">
      <header className="flex h-7 items-center gap-1">
        <h2 className="mr-auto flex items-center gap-2 font-semibold">
          <PuzzlePieceIcon size={17} />
          {t('title')}
        </h2>
        <HeaderButton text={t('actions.refresh')} disabled={extensions.isRefreshing} onClick={() => void extensions.refresh()}>
          <ArrowClockwiseIcon size={15} className={extensions.isRefreshing ? 'animate-spin' : undefined} />
        </HeaderButton>
        <HeaderButton text={t('actions.openFolder')} onClick={() => void extensions.openFolder()}>
          <FolderOpenIcon size={15} />
        </HeaderButton>
      </header>
      {!extensions.extensions ? (
        <LoadingRing className="mx-auto my-16" />
      ) : extensions.extensions.length === 0 ? (
        <NoExtensions extensions={extensions} />
      ) : (
        <ExtensionList extensions={extensions} entries={extensions.extensions} />
      )}
    </section>
  )
}

/**
 * `text` is both the tooltip and the accessible name, since the button shows just an icon. `rest`
 * comes last, so a caller's props win over the ones set here.
 */
const HeaderButton = ({ text, ...rest }: ButtonProps & { text: string }) => (
  <Tip text={text}>
    <Button variant="ghost" size="icon" aria-label={text} className="size-7" {...rest} />
  </Tip>
)

/**
 * Shown only once the list has been read and is empty; while it is still null, the panel shows the
 * loading ring instead.
 */
function NoExtensions({ extensions }: { extensions: Extensions }) {
  const t = useScopedTranslator('extensions')
  return (
    <div className="flex flex-col items-center gap-2 px-3 py-12 text-center">
      <PuzzlePieceIcon size={34} weight="duotone" className="text-faint-foreground" />
      <h3 className="font-semibold">{t('empty.title')}</h3>
      <p className="text-xs leading-snug text-muted-foreground">{t('empty.description')}</p>
      <div className="mt-2 flex gap-2">
        <Button size="sm" disabled={extensions.isInstalling} onClick={() => void extensions.install()}>{t('actions.install')}</Button>
        <Button variant="outline" size="sm" onClick={() => void extensions.openFolder()}>{t('actions.folder')}</Button>
      </div>
    </div>
  )
}

/**
 * `entries` is the same list as `extensions.extensions`, passed separately because the caller has
 * already ruled out null.
 */
function ExtensionList({ extensions, entries }: { extensions: Extensions; entries: NonNullable<Extensions['extensions']> }) {
  const t = useScopedTranslator('extensions')
  // Holds the id and not the extension itself, so the dialog shows the fresh entry after each
  // reload, and disappears by itself when that id is no longer in the list.
  const [openId, setOpenId] = useState<string | null>(null)
  // Undefined while nothing is open, as no manifest id equals null.
  const opened = entries.find(({ manifest }) => manifest.id === openId)
  return (
    <>
      <BlockHeading title={t('tabs.installed')}>
        <Button variant="outline" size="sm" disabled={extensions.isInstalling} onClick={() => void extensions.install()}>
          <PlusIcon size={12} weight="bold" />
          {t('actions.add')}
        </Button>
      </BlockHeading>
      <ul className="flex flex-col gap-2">
        {entries.map((extension) => (
          <ExtensionCard
            key={`${extension.manifest.id} ${extension.path}`}
            extension={extension}
            isOn={extensions.isOn(extension)}
            onToggle={() => void extensions.toggle(extension)}
            onUninstall={extension.builtin ? undefined : () => void extensions.uninstall(extension)}
            onOpen={() => setOpenId(extension.manifest.id)}
          />
        ))}
      </ul>
      {opened && (
        <ExtensionDetailDialog extension={opened} isOn={extensions.isOn(opened)} onToggle={() => void extensions.toggle(opened)} onClose={() => setOpenId(null)} />
      )}
    </>
  )
}
