/*
 * Draws an extension's icon from whatever its manifest gives: a picture or the name of an icon.
 * Pictures are turned into an address and handed to `ContributedPicture`, while names are looked
 * up in the icon set, which is loaded asynchronously. Whatever is missing, unknown or not yet
 * loaded shows as the puzzle piece.
 */
import { PuzzlePieceIcon, type Icon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import { resolveExtensionPath } from '../../extensions/extension-path'
import { loadIconSet } from '../../extensions/icon-set'
import { ContributedPicture } from './contributed-picture'

/** Other names by which extensions know the application's icons. */
const extensionIconNames: Readonly<Record<string, string>> = {
  ChevronDown: 'CaretDown',
  ChevronLeft: 'CaretLeft',
  ChevronRight: 'CaretRight',
  ChevronUp: 'CaretUp',
  Download: 'DownloadSimple',
  ExternalLink: 'ArrowSquareOut',
  Film: 'FilmSlate',
  HelpCircle: 'Question',
  ImageIcon: 'ImageSquare',
  Loader2: 'Spinner',
  MessageSquare: 'ChatCircle',
  MessageSquareMore: 'ChatCircleDots',
  Puzzle: 'PuzzlePiece',
  Redo2: 'ArrowClockwise',
  RefreshCw: 'ArrowClockwise',
  RotateCcw: 'ArrowCounterClockwise',
  Save: 'FloppyDisk',
  Search: 'MagnifyingGlass',
  Settings2: 'Gear',
  ShieldAlert: 'ShieldWarning',
  Trash2: 'Trash',
  Twitter: 'TwitterLogo',
  Undo2: 'ArrowCounterClockwise',
  Upload: 'UploadSimple',
  User: 'UserCircle',
  Volume1: 'SpeakerLow',
  Volume2: 'SpeakerHigh',
  VolumeX: 'SpeakerX',
  WandSparkles: 'MagicWand',
  ZoomIn: 'MagnifyingGlassPlus',
}

/**
 * Tells a picture from an icon's name by a `data:` start, a slash anywhere or a picture's file
 * ending: `logo.PNG` and `img/logo` are pictures, `Film` is a name.
 */
const isImage = (icon: string) => /^data:|\/|\.(png|svg|jpe?g|webp|gif)$/i.test(icon)

/** Where a picture lies: on the web, in its own text or in the extension's folder. Null for one that lies elsewhere. */
function imageAddress(icon: string, folder: string): string | null {
  if (/^(data:|https?:\/\/)/.test(icon)) return icon
  try {
    // Throwing is how a path is refused here; it becomes null, and the caller draws the puzzle
    // piece.
    return resolveExtensionPath(folder, icon)
  } catch {
    return null
  }
}

export interface ExtensionIconProps {
  /** A picture's path or address, or an icon's name. */
  icon?: string
  folder: string
  size: number
}

/**
 * Uses no hooks, so it may return early; the lookup by name needs state and is a component of its
 * own for that reason.
 */
export function ExtensionIcon({ icon, folder, size }: ExtensionIconProps) {
  if (!icon) return <PuzzlePieceIcon size={size} />
  if (!isImage(icon)) return <NamedIcon name={icon} size={size} />
  const address = imageAddress(icon, folder)
  if (!address) return <PuzzlePieceIcon size={size} />
  return <ContributedPicture source={address} className="rounded-[22%] object-cover" style={{ width: size, height: size }} />
}

function NamedIcon({ name, size }: { name: string; size: number }) {
  const [icons, setIcons] = useState<Awaited<ReturnType<typeof loadIconSet>> | null>(null)
  useEffect(() => {
    let isCurrent = true
    // A failed load is swallowed and leaves `icons` null, so the puzzle piece stays. `isCurrent`
    // keeps a late answer from setting state after unmounting.
    loadIconSet().then((loaded) => isCurrent && setIcons(loaded), () => {})
    return () => {
      isCurrent = false
    }
  }, [])
  const named = (base: string | undefined) => icons && (icons as unknown as Record<string, Icon | undefined>)[`${base}Icon`]
  // The icon set's own name wins over the alias. `ChevronDown`, if the set has no
  // `ChevronDownIcon`, is looked up again as `CaretDown` and so finds `CaretDownIcon`.
  const Shown = named(name) ?? named(extensionIconNames[name]) ?? PuzzlePieceIcon
  return <Shown size={size} />
}
