// How avatars are chosen and laid over the video, whichever recording is open.

import { bubblePlaces, type AvatarOverlay } from '../../model/bubble'
import { oneOfOrDefault } from '../../model/values'
import { readPageSetting, removePageSetting, writePageSetting } from '../../shell/app-setting'

/**
 * One list serves as the type, as the check on stored values and as the options in the panel, so a
 * new source is added here and needs its text.
 */
export const avatarSources = ['photo', 'library'] as const
export type AvatarSource = (typeof avatarSources)[number]
/** "iv" follows the lips better, and costs more. */
export const avatarTiers = ['photo', 'iv'] as const
export type AvatarTier = (typeof avatarTiers)[number]

export interface AvatarChoices {
  readonly source: AvatarSource
  readonly group: { readonly id: string; readonly name: string } | null
  readonly lookId: string | null
  readonly tier: AvatarTier
}

/**
 * A group counts only with both its id and its name. It then outranks the stored source: "photo"
 * beside a complete group still reads as "library". Without a group the look is dropped too, since
 * a look is chosen within one.
 */
export const readAvatarChoices = (): AvatarChoices => {
  const [id, name] = [readPageSetting('wl.avatar.groupId'), readPageSetting('wl.avatar.groupName')]
  const group = id && name ? { id, name } : null
  return {
    source: group ? 'library' : oneOfOrDefault(readPageSetting('wl.avatar.source'), avatarSources, 'photo'),
    group,
    lookId: group && readPageSetting('wl.avatar.lookId'),
    tier: oneOfOrDefault(readPageSetting('wl.avatar.tier'), avatarTiers, 'photo'),
  }
}

/**
 * Writes the whole choice. A null group or look removes its keys, so an old one cannot come back
 * on the next read.
 */
export function writeAvatarChoices({ source, group, lookId, tier }: AvatarChoices): void {
  write('source', source)
  write('groupId', group?.id)
  write('groupName', group?.name)
  write('lookId', lookId)
  write('tier', tier)
}

/** In percent of the frame. */
export const avatarSizeRange = { min: 12, max: 60, step: 1 }

/** How the next avatar is laid over a video that has none yet. */
export type AvatarPlacing = Pick<AvatarOverlay, 'shape' | 'positionPreset' | 'size' | 'framingY'>

/**
 * The two numbers fall back differently. Size takes 26 for anything that gives 0 or no number, as
 * 0 is no usable size. For framingY 0 is a real value, so a stored "0" stays 0 and 22 stands in
 * just for a missing one.
 */
export const readAvatarPlacing = (): AvatarPlacing => ({
  shape: oneOfOrDefault(readPageSetting('wl.avatar.shape'), ['box', 'circle'], 'box'),
  positionPreset: oneOfOrDefault(readPageSetting('wl.avatar.position'), bubblePlaces, 'bottom-right'),
  size: Number(readPageSetting('wl.avatar.size')) || 26,
  framingY: Number(readPageSetting('wl.avatar.framingY') ?? 22),
})

/**
 * Leaves settings that are not passed as they were. The numbers are compared with undefined so
 * that a framingY of 0 is written.
 */
export function writeAvatarPlacing({ shape, positionPreset, size, framingY }: Partial<AvatarPlacing>): void {
  if (shape) write('shape', shape)
  if (positionPreset) write('position', positionPreset)
  if (size !== undefined) write('size', size)
  if (framingY !== undefined) write('framingY', framingY)
}

function write(name: string, value: string | number | null | undefined): void {
  if (value === null || value === undefined) removePageSetting(`wl.avatar.${name}`)
  else writePageSetting(`wl.avatar.${name}`, String(value))
}
