// Fonts of the web-font service, which texts over the video can be set in.

import { isRecord } from '../model/values'

export interface CustomFont {
  readonly id: string
  /** As the selectors show it. */
  readonly name: string
  /** The family that text is drawn with. */
  readonly fontFamily: string
  /** The stylesheet that declares the family. */
  readonly importUrl: string
}

const STORAGE_KEY = 'tavrix_custom_fonts'
/** Written by earlier releases. */
const FORMER_KEY = 'lumenfold_custom_fonts'
/** Answers which stylesheets may be loaded. */
const STYLESHEET_HOST = 'fonts.googleapis.com'
const LOAD_LIMIT_MS = 5000

export class DuplicateFontError extends Error {
  override readonly name = 'DuplicateFontError'

  constructor(fontName: string) {
    super(`Font "${fontName}" has already been added`)
  }
}

const parseUrl = (text: string) => (URL.canParse(text) ? new URL(text) : null)

/** The stylesheet's address as the engine reads it; null for one that is none of the service's. */
function stylesheetUrl(text: string): URL | null {
  const url = parseUrl(text)
  const isKnown = url?.protocol === 'https:' && url.hostname === STYLESHEET_HOST && (url.pathname === '/css' || url.pathname === '/css2')
  return isKnown && url.searchParams.has('family') ? url : null
}

export const isWebFontImportUrl = (text: string): boolean => stylesheetUrl(text) !== null

export function webFontFamilyFromUrl(text: string): string | null {
  const family = parseUrl(text)?.searchParams.get('family')?.split(':')[0]!.replaceAll('+', ' ')
  return family || null
}

const isCustomFont = (entry: unknown): entry is CustomFont =>
  isRecord(entry) && ['id', 'name', 'fontFamily', 'importUrl'].every((field) => typeof entry[field] === 'string') && isWebFontImportUrl(entry.importUrl as string)

export function readCustomFonts(): CustomFont[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? localStorage.getItem(FORMER_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isCustomFont) : []
  } catch {
    return []
  }
}

export function saveCustomFonts(fonts: readonly CustomFont[]): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(fonts))
    localStorage.removeItem(FORMER_KEY)
  } catch {
    // It can be used until the window closes.
  }
}

const familyKey = ({ fontFamily }: CustomFont) => fontFamily.trim().toLowerCase()

/** Loads a font and keeps it for all windows. Answers the new list. */
export async function addCustomFont(font: CustomFont): Promise<CustomFont[]> {
  const refuseDuplicate = (fonts: readonly CustomFont[]) => {
    if (fonts.some((other) => other.id === font.id || familyKey(other) === familyKey(font))) throw new DuplicateFontError(font.name)
  }
  refuseDuplicate(readCustomFonts())
  await loadCustomFont(font)
  // Another may have been added while this one was on its way.
  const fonts = readCustomFonts()
  refuseDuplicate(fonts)
  saveCustomFonts([...fonts, font])
  return [...fonts, font]
}

/** By id, those that are loaded or on their way, and those that could not be loaded. */
const loads = new Map<string, Promise<void>>()
const failed = new Set<string>()

/** Settles when text can be drawn in the font. */
export function loadCustomFont(font: CustomFont): Promise<void> {
  let load = loads.get(font.id)
  if (!load) {
    failed.delete(font.id)
    load = declare(font)
    loads.set(font.id, load)
    load.catch(() => {
      loads.delete(font.id)
      failed.add(font.id)
      addEventListener('online', () => failed.delete(font.id), { once: true })
    })
  }
  return load
}

/**
 * For whoever is about to draw text: settles when the stored fonts, or the one of a family, are there or will not come.
 * What could not be loaded is tried again only once the network is back, or every letter typed until then would wait for it.
 */
export async function storedFontsSettled(family?: string): Promise<void> {
  const fonts = readCustomFonts().filter((font) => (family === undefined || font.fontFamily === family) && !failed.has(font.id))
  await Promise.allSettled(fonts.map(loadCustomFont))
}

async function declare({ id, fontFamily, importUrl }: CustomFont): Promise<void> {
  const url = stylesheetUrl(importUrl)
  if (!url) throw new Error('Not the address of a web font')
  const style = document.createElement('style')
  style.id = `custom-font-${id}`
  style.textContent = `@import url("${url.href.replace(/["\\\n]/g, encodeURIComponent)}");`
  const hasStyles = new Promise<void>((resolve, reject) => {
    style.addEventListener('load', () => resolve())
    style.addEventListener('error', () => reject(new Error(`Font "${fontFamily}" failed to load`)))
  })
  document.getElementById(style.id)?.remove()
  document.head.append(style)
  try {
    await withinLimit(hasStyles.then(() => waitForWebFont(fontFamily)))
  } catch (error) {
    style.remove()
    throw error
  }
}

async function waitForWebFont(fontFamily: string): Promise<void> {
  const font = `16px ${CSS.escape(fontFamily)}`
  const faces = await document.fonts.load(font)
  if (faces.length === 0) throw new Error(`Font "${fontFamily}" failed to load`)
}

function withinLimit(work: Promise<void>): Promise<void> {
  let timer: ReturnType<typeof setTimeout>
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('Font load timeout')), LOAD_LIMIT_MS)
  })
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}
