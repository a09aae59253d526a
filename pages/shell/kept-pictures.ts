// An uploaded background is megabytes of text. The host keeps it once, in a file, for as long as any of its records names it:
// presets, the user's own backgrounds, the look of the next recording.

import { pageObjects } from './page-objects'

const pictureSign = 'picture-'
export const isUploaded = (background: string) => background.startsWith('data:')

let lastNamed = { picture: '', name: '' }

function pictureNameOf(picture: string): string {
  if (lastNamed.picture === picture) return lastNamed.name
  let [one, other] = [0x9e3779b9, 0x85ebca6b]
  for (let index = 0; index < picture.length; index += 1) {
    const code = picture.charCodeAt(index)
    one = Math.imul(one ^ code, 0x01000193)
    other = Math.imul(other + code, 0x27d4eb2f) ^ (other >>> 15)
  }
  const name = `${pictureSign}${[picture.length, one >>> 0, other >>> 0].map((part) => part.toString(36)).join('-')}`
  lastNamed = { picture, name }
  return name
}

/** A background as records say it: an uploaded one is named by its content. */
export const backgroundName = (background: string) => (isUploaded(background) ? pictureNameOf(background) : background)

/** The background itself. Rejects when its picture cannot be read. */
export async function backgroundNamed(name: string): Promise<string> {
  return name.startsWith(pictureSign) ? pageObjects.appApi!.readPresetPicture(name) : name
}

/** Stores a record that names the background. Settles once the host has both on its disk. */
export async function saveNaming(background: string, id: string, record: unknown): Promise<void> {
  const host = pageObjects.appApi
  if (!host) throw new Error('The host keeps what the user has made')
  await host.saveEditorPreset(id, record, isUploaded(background) ? { name: pictureNameOf(background), content: background } : undefined)
}
