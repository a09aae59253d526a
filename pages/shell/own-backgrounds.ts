// The backgrounds that the user has brought along: a record for each, beside the presets.

import { isRecord } from '../model/values'
import { earlierBackgrounds, forgetEarlierBackgrounds, isWebAddress } from './editor-preferences'
import { backgroundName, backgroundNamed, saveNaming } from './kept-pictures'
import { pageObjects } from './page-objects'

const idOf = (background: string) => `background ${backgroundName(background)}`

/** They are shown by their places, the lowest first. */
export const saveOwnBackground = (background: string, place: number): Promise<void> =>
  saveNaming(background, idOf(background), { background: backgroundName(background), place })

export async function deleteOwnBackground(background: string): Promise<void> {
  if (earlierBackgrounds().includes(background)) forgetEarlierBackgrounds([background])
  await pageObjects.appApi!.deleteEditorPreset(idOf(background))
}

/** What an earlier version has stored goes from its old place only when it has arrived. */
export async function takeOverBackgrounds(): Promise<void> {
  const earlier = earlierBackgrounds()
  const first = -Date.now() - earlier.length
  for (const [index, background] of earlier.entries()) await saveOwnBackground(background, first + index)
  if (earlier.length > 0) forgetEarlierBackgrounds(earlier)
}

/** One whose picture cannot be read just now is left out, and stays. */
export async function loadOwnBackgrounds(): Promise<string[]> {
  const backgrounds = new Set(earlierBackgrounds())
  const records = (await pageObjects.appApi?.listEditorPresets() ?? [])
    .filter(isRecord)
    .filter((record): record is { background: string; place: number } => typeof record.background === 'string' && typeof record.place === 'number')
  for (const { background } of records.toSorted((a, b) => a.place - b.place)) {
    await backgroundNamed(background).then((picture) => backgrounds.add(picture), (error) => console.warn('Failed to read a background:', error))
  }
  // An earlier version has kept films on the web that strangers' projects had.
  return [...backgrounds].filter((background) => !isWebAddress(background))
}
