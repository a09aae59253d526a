// What the avatar service is making, by recording. A clip takes minutes and is paid for: when its window closes meanwhile, or all
// of Tavrix, it goes to the window that opens the recording next.

import { join } from 'node:path'
import * as z from 'zod/mini'
import { USER_DATA_DIR } from '../storage/folders'
import { SettingsFile } from '../storage/json-file'

const clipOrder = z.object({
  videoId: z.string(),
  by: z.enum(['key', 'account']),
  /** Can be seen through: made that way by the service, or by cutting the person out of the green here. */
  transparent: z.enum(['no', 'as-it-comes', 'keyed']),
  /** What the clip will speak, and whose look it has. */
  takePath: z.optional(z.string()),
  lookId: z.optional(z.string()),
})
export type ClipOrder = z.infer<typeof clipOrder>

const orders = new SettingsFile(join(USER_DATA_DIR, 'ordered-avatars.json'))

export const keepOrder = (recordingPath: string, order: ClipOrder) => orders.merge({ [recordingPath]: order })
export const forgetOrder = (recordingPath: string) => orders.merge({ [recordingPath]: undefined })
export const findOrder = async (recordingPath: string): Promise<ClipOrder | null> =>
  z.safeParse(clipOrder, (await orders.read())[recordingPath]).data ?? null
