/** One picture for each of the cursor's shapes. */
const systemCursorPacks = ['macos', 'tahoe', 'tahoe-inverted'] as const
export type SystemCursorPack = (typeof systemCursorPacks)[number]

/** One picture for every shape. */
const generatedCursorStyles = ['dot', 'figma'] as const
export type GeneratedCursorStyle = (typeof generatedCursorStyles)[number]

export const isSystemCursorPack = (style: string): style is SystemCursorPack =>
  (systemCursorPacks as readonly string[]).includes(style)

export const isGeneratedCursorStyle = (style: string): style is GeneratedCursorStyle =>
  (generatedCursorStyles as readonly string[]).includes(style)

/** The pictures of some packs are drawn smaller within the same height. */
const cursorPackScales: Readonly<Record<string, number>> = { macos: 1.71678367064372 }

export const getCursorPackScale = (style: string): number => cursorPackScales[style] ?? 1
