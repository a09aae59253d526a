/*
 * Lets the user choose what lies behind the recording: an image, a video, a colour or a gradient,
 * each kind under its own tab. The choice is a single string, state.wallpaper, and its kind is
 * derived from that string. Tiles, swatches and Reset all report through onChange, while the
 * user's own files are added and removed through own. Tab, last gradient and last colour are
 * remembered apart from the wallpaper and follow it whenever it changes.
 */
import { PlusIcon, XIcon } from '@phosphor-icons/react'
import { Tabs } from 'radix-ui'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { toast } from 'sonner'
import type { EditorState } from '../model/editor-state'
import { getWallpaperThumbnail, isVideoPath } from '../render/assets/asset-sources'
import { useI18n, useScopedTranslator } from '../shell/i18n'
import { pathBaseName } from '../model/wording'
import { readAsDataUrl } from '../shell/read-as-data-url'
import { Button } from '../shell/ui/button'
import { backgroundColors, backgroundGradients, backgroundKindOf, backgroundKinds, isHexColor, isSameBackground, type BackgroundKind } from './backgrounds'
import { ChoiceGrid } from './choice-grid'
import { ColorSwatches, Tile } from './color-swatches'
import { HoverPlayVideo } from './hover-play-video'
import { useExtensionHost } from './extensions/use-extension-host'
import { useRemembered } from './panel-memory'
import { SectionBlock } from './section-block'
import { SettingSlider } from './setting-slider'
import { useBuiltinWallpapers } from './use-builtin-wallpapers'

export interface BackgroundSectionProps {
  /** Those that the user has brought along. */
  own: {
    backgrounds: readonly string[]
    onAddPicture: (dataUrl: string) => void
    onPickVideo: () => void
    onRemove: (background: string) => void
  }
  state: EditorState
  onChange: (settings: Partial<EditorState>) => void
  /** What Reset goes back to. */
  opened: EditorState
}

interface Choice {
  /**
   * What is stored as the wallpaper when this tile is chosen, and what the selection is compared
   * with.
   */
  value: string
  label: string
  /**
   * Only these tiles get a button for removing them.
   */
  isOwn?: boolean
  /** Another picture than the background itself. */
  thumbnail?: string
}

/** What fills the picture behind the recording. */
export function BackgroundSection({ state, onChange, opened, own }: BackgroundSectionProps) {
  const t = useScopedTranslator('settings')
  const builtin = useBuiltinWallpapers()
  const selected = state.wallpaper
  const select = (wallpaper: string) => onChange({ wallpaper })
  const kind = backgroundKindOf(selected)
  // Starts at the kind of the current background, but may then differ from it: looking through
  // another tab changes no background.
  const [tab, setTab] = useRemembered<BackgroundKind>('background tab', () => kind)
  // The wallpaper that the tab, the gradient and the colour were last matched to.
  const [shownFor, setShownFor] = useState(selected)
  // Stays when another kind of background is selected, so the gradient tab still marks the last
  // one used.
  const [gradient, setGradient] = useRemembered('gradient', () => (kind === 'gradient' ? selected : backgroundGradients[0]!))
  // The colour at which the custom picker starts, grey until a plain colour has been selected.
  const [color, setColor] = useRemembered('color', () => (kind === 'color' ? selected : '#ADADAD'))
  const contributed = useExtensionHost().getContributedWallpapers().map(({ wallpaper, resolvedUrl, resolvedThumbnailUrl }): Choice =>
    ({ value: resolvedUrl, label: wallpaper.label, thumbnail: resolvedThumbnailUrl }))

  // Setting state while rendering makes React start over before it draws the children, so the old
  // tab is not shown for a moment. setShownFor ends the repetition. The condition also leaves the
  // user free to browse: without it, each render would pull the tab back. When an image gives way
  // to '#2563EB', the colour tab opens, that colour is remembered and the gradient stays.
  if (shownFor !== selected) {
    setShownFor(selected)
    setTab(kind)
    if (kind === 'gradient') setGradient(selected)
    if (kind === 'color') setColor(selected)
  }

  const shipped: Choice[] = [...builtin, ...contributed]
  // The first built-in background or, while there are none, the first one from an extension. It
  // steps in when the wanted background is gone.
  const fallback = shipped[0]?.value ?? ''
  // A picture has no name to show and gets the general label in its tile; a video is named after
  // its file.
  const brought = own.backgrounds.map((value): Choice => ({ value, isOwn: true, label: isVideoPath(value) ? pathBaseName(value) : '' }))
  const reset = () => {
    const { wallpaper, backgroundBlur } = opened
    // The background from the time of opening may be gone by now, if the user removed it or its
    // extension no longer offers it. Colours and gradients need no file, so they can be restored
    // in any case.
    const isKnown = shipped.some(({ value }) => isSameBackground(wallpaper, value)) || own.backgrounds.includes(wallpaper) || ['color', 'gradient'].includes(backgroundKindOf(wallpaper))
    // Blur and wallpaper go out in one call, so they change together. The blur is restored even if
    // the wallpaper has to be replaced.
    onChange({ backgroundBlur, wallpaper: wallpaper && isKnown ? wallpaper : fallback })
  }
  const remove = (value: string) => {
    // The selection moves away first, so the state does not point to a background that has just
    // been removed. Removing one that is not selected leaves the selection alone.
    if (value === selected) select(fallback)
    own.onRemove(value)
  }
  // The grid is given the value of the matching tile, not the selected string, because
  // isSameBackground decides the match and the two may be written differently. In the keys, the
  // place keeps equal beginnings apart, and the cut at 200 characters keeps long data URLs out of
  // them.
  const tiles = (choices: Choice[]) => (
    <ChoiceGrid label={t('background.title')} columns={8} value={choices.find(({ value }) => isSameBackground(selected, value))?.value ?? null}>
      {choices.map((choice, place) => (
        <WallpaperTile
          key={`${place} ${choice.value.slice(0, 200)}`}
          choice={choice}
          isSelected={isSameBackground(selected, choice.value)}
          onSelect={() => select(choice.value)}
          onRemove={choice.isOwn ? () => remove(choice.value) : undefined}
        />
      ))}
    </ChoiceGrid>
  )

  // A hex colour counts as picked by hand when it is not among the ready ones. It is put in upper
  // case for that comparison, so the case in which it was stored makes no difference as long as
  // backgroundColors is in upper case.
  return (
    <SectionBlock title={t('background.title')} onReset={reset}>
      <SettingSlider name="backgroundBlur" of={state} onChange={onChange} />
      <Tabs.Root value={tab} onValueChange={(value) => setTab(value as BackgroundKind)} className="flex flex-col gap-2.5">
        <Tabs.List className="grid auto-cols-[minmax(min-content,1fr)] grid-flow-col gap-0.5 rounded-[10px] bg-muted p-[3px] break-keep">
          {backgroundKinds.map((each) => (
            <Tabs.Trigger
              key={each}
              value={each}
              className="h-7 rounded-lg px-1 text-xs font-medium text-muted-foreground transition-colors hover:text-foreground data-[state=active]:bg-surface data-[state=active]:text-foreground data-[state=active]:shadow-low dark:data-[state=active]:bg-border-strong/60"
            >
              {t(`background.${each}`)}
            </Tabs.Trigger>
          ))}
        </Tabs.List>
        <Panel kind="image">
          <UploadImage onUpload={own.onAddPicture} />
          {tiles([...brought, ...shipped.filter(({ value }) => !isVideoPath(value))])}
        </Panel>
        <Panel kind="video">
          <AddButton onClick={own.onPickVideo}>{t('background.uploadCustomVideo')}</AddButton>
          {tiles([...brought.filter(({ value }) => isVideoPath(value)), ...shipped.filter(({ value }) => isVideoPath(value))])}
        </Panel>
        <Panel kind="color">
          <ColorSwatches
            colors={backgroundColors}
            selected={selected}
            name="Color"
            pickerColor={color}
            pickerLabel="Custom color picker"
            isPicked={isHexColor(selected) && !backgroundColors.includes(selected.toUpperCase())}
            onChange={select}
          />
        </Panel>
        <Panel kind="gradient">
          <ChoiceGrid label={t('background.gradient')} columns={8} value={gradient}>
            {backgroundGradients.map((value, place) => (
              <Tile
                key={value}
                value={value}
                label={`Gradient ${place + 1}`}
                isSelected={value === gradient}
                // What a colour lets through is black in the picture.
                style={{ background: `${value}, #000000` }}
                onClick={() => {
                  // Marks the tile at once, without waiting for the new wallpaper to come back
                  // through state.
                  setGradient(value)
                  select(value)
                }}
              />
            ))}
          </ChoiceGrid>
        </Panel>
      </Tabs.Root>
    </SectionBlock>
  )
}

/**
 * Radix mounts the children of the open tab only, so thumbnails are asked for when their tab is
 * opened. The negative tabIndex keeps the panel itself out of the tab order, but not the controls
 * in it.
 */
const Panel = ({ kind, children }: { kind: BackgroundKind; children: ReactNode }) => (
  <Tabs.Content value={kind} tabIndex={-1} className="flex animate-fade-in flex-col gap-2.5 outline-none">
    {children}
  </Tabs.Content>
)

/**
 * The remove button lies beside the Tile, not inside it, so a click on it does not also select the
 * background. It is hidden by opacity alone and can therefore still be reached with the keyboard,
 * which makes it visible.
 */
function WallpaperTile({ choice, isSelected, onSelect, onRemove }: { choice: Choice; isSelected: boolean; onSelect: () => void; onRemove?: () => void }) {
  const t = useScopedTranslator('settings')
  const label = choice.label || t('background.wallpaperPreview')
  return (
    <div className="group relative grid">
      <Tile value={choice.value} label={label} isSelected={isSelected} onClick={onSelect}>
        {isVideoPath(choice.value) ? (
          <HoverPlayVideo src={choice.value} />
        ) : (
          <WallpaperPicture wallpaper={choice.thumbnail ?? choice.value} />
        )}
      </Tile>
      {onRemove && (
        <button
          type="button"
          aria-label={`Remove ${label}`}
          className="absolute -top-1 -right-1 grid size-4 place-items-center rounded-full bg-foreground text-background opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
          onClick={onRemove}
        >
          <XIcon size={9} weight="bold" />
        </button>
      )}
    </div>
  )
}

/** Its small copy, which the host draws when it is first asked for. */
function WallpaperPicture({ wallpaper }: { wallpaper: string }) {
  // Null until the thumbnail arrives; a plain muted area holds its place.
  const [thumbnail, setThumbnail] = useState<string | null>(null)
  useEffect(() => {
    // Guards against answers that come late: if the wallpaper changes from A to B while A is still
    // loading, the cleanup for A clears its own flag, and A's picture cannot replace B's.
    let isCurrent = true
    void getWallpaperThumbnail(wallpaper).then((url) => isCurrent && setThumbnail(url))
    return () => {
      isCurrent = false
    }
  }, [wallpaper])
  return thumbnail ? (
    <img src={thumbnail} crossOrigin="anonymous" alt="" draggable={false} className="size-full animate-fade-in object-cover" />
  ) : (
    <span className="block size-full bg-muted" />
  )
}

function UploadImage({ onUpload }: { onUpload: (dataUrl: string) => void }) {
  // The unscoped translator, because the messages come from both 'settings' and 'common'.
  const { t } = useI18n()
  const fieldRef = useRef<HTMLInputElement>(null)
  const take = async (field: HTMLInputElement) => {
    // Taken before the field is emptied, since that clears its list of files too. Emptying it lets
    // the same file be chosen twice in a row, as the browser would otherwise report no change.
    const file = field.files?.[0]
    field.value = ''
    if (!file) return
    // The accept attribute only guides the chooser, so the type is checked again: a PNG, for
    // example, ends here with an error.
    if (file.type !== 'image/jpeg' && file.type !== 'image/jpg') {
      toast.error(t('settings.background.uploadError'), { description: t('settings.background.uploadErrorDescription') })
      return
    }
    const picture = new Image()
    // One catch serves both a file that cannot be read and one that cannot be decoded; in either
    // case onUpload is not called.
    try {
      picture.src = await readAsDataUrl(file)
      // A name ending in .jpg makes no picture: photos of telephones are often something else, and downloads break off.
      await picture.decode()
    } catch {
      toast.error(t('common.errors.failedToUploadImage'), { description: t('common.errors.fileReadError') })
      return
    }
    // Reached only after decoding has succeeded. The src is the data URL that was read above.
    onUpload(picture.src)
    toast.success(t('settings.background.uploadSuccess'))
  }
  return (
    <>
      <input ref={fieldRef} type="file" hidden accept=".jpg,.jpeg,image/jpeg" onChange={(event) => void take(event.target)} />
      <AddButton onClick={() => fieldRef.current!.click()}>{t('settings.background.uploadCustom')}</AddButton>
    </>
  )
}

const AddButton = ({ children, onClick }: { children: ReactNode; onClick: () => void }) => (
  <Button variant="outline" size="sm" className="h-8 w-full border-dashed shadow-none" onClick={onClick}>
    <PlusIcon size={13} weight="bold" />
    {children}
  </Button>
)
