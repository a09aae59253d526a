// What the assistant reads of the attachments: the newest that one message can carry. All of them go with the report.

import type { ReportAttachmentFile } from '../report-sheet'
import { decodeDataUrlText } from '../screenshot-compression'
import { isTextAttachment } from '../text-attachments'

const MOST_OF_A_KIND = 3
const MOST_PICTURE_CHARACTERS = 3_500_000
const MOST_FILE_CHARACTERS = 200_000
const MOST_TEXT_CHARACTERS = 300_000

export function keepRecentScreenshots<Picture extends { dataUrl: string }>(pictures: readonly Picture[]): Picture[] {
  return keepNewest(pictures, ({ dataUrl }) => dataUrl.length, MOST_PICTURE_CHARACTERS)
}

export interface ReadableFile { file: ReportAttachmentFile; content: string }

export function selectReadableFiles(files: readonly ReportAttachmentFile[]): ReadableFile[] {
  const readable = files.filter(({ name }) => isTextAttachment(name)).map((file) => ({ file, content: beginningOf(file) })).filter(({ content }) => content.trim())
  return keepNewest(readable, ({ content }) => content.length, MOST_TEXT_CHARACTERS)
}

/** From the last to the first; what does not fit any more is left out. */
function keepNewest<Item>(items: readonly Item[], lengthOf: (item: Item) => number, most: number): Item[] {
  const kept: Item[] = []
  let length = 0
  for (const item of [...items].reverse()) {
    if (kept.length === MOST_OF_A_KIND) break
    if (length + lengthOf(item) > most) continue
    kept.unshift(item)
    length += lengthOf(item)
  }
  return kept
}

/** Decodes no more of a long file than is read: a character takes at most three bytes, and three bytes take four letters. */
function beginningOf({ dataUrl }: ReportAttachmentFile): string {
  const payload = dataUrl.indexOf(',') + 1
  return decodeDataUrlText(dataUrl.slice(0, payload + 4 * MOST_FILE_CHARACTERS))?.slice(0, MOST_FILE_CHARACTERS) ?? ''
}
