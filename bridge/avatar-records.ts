// Records of the operations about talking heads.

import * as z from 'zod/mini'

const { boolean, optional, string } = z

export const avatarJobRequest = z.object({
  /** A photo that begins to speak. */
  photoPath: optional(string()),
  avatarId: optional(string()),
  /** A look of the avatar service's library; it goes before an `avatarId`. */
  talkingPhotoId: optional(string()),
  /** What is spoken. */
  audioPath: string(),
  /** The recording that the clip is for. */
  recordingPath: optional(string()),
  tier: optional(string()),
  /** Without anything behind the person. */
  transparent: optional(boolean()),
  /** By the user's own account instead of the key. Only looks can be had that way. */
  useMcp: optional(boolean()),
})
export type AvatarJobRequest = z.infer<typeof avatarJobRequest>

export interface FinishedAvatar {
  path: string
  /** "webm" can be seen through. */
  format: 'mp4' | 'webm'
  /** The narration's take that is spoken. */
  takePath?: string
  /** The person's look in the library. */
  lookId?: string
}

export type AvatarResult = ({ ok: true } & FinishedAvatar) | { ok: false; error: string }

export interface AvatarGroup {
  id: string
  name: string
  numLooks: number
  previewUrl: string | null
  isPublic: boolean
}

export interface AvatarLook {
  id: string
  name: string
  previewUrl: string | null
}

/** What the service says of the signed-in user, as far as it does. */
export type AvatarAccountAnswer =
  | { ok: true; email?: string; plan?: string; creditsRemaining?: number }
  /** "signed-out": the user has to sign in again. */
  | { ok: false; error: string; reason?: 'signed-out' }
