// The widget's few colours. They fit the page that it lies on.

export interface WidgetTheme {
  readonly bg: string
  readonly bgSecondary: string
  readonly border: string
  readonly text: string
  readonly textMuted: string
  readonly accent: string
  readonly accentText: string
  readonly inputBg: string
  readonly inputBorder: string
}

const dark: WidgetTheme = {
  bg: '#1c1c1e', bgSecondary: '#27272a', border: '#2c2c2e', text: '#fafafa', textMuted: '#a1a1aa',
  accent: '#22d3ee', accentText: '#09090b', inputBg: '#27272a', inputBorder: '#3f3f46',
}
const light: WidgetTheme = {
  bg: '#ffffff', bgSecondary: '#f4f4f5', border: '#e4e4e7', text: '#18181b', textMuted: '#71717a',
  accent: '#0891b2', accentText: '#ffffff', inputBg: '#fafafa', inputBorder: '#d4d4d8',
}

export function buildWidgetTheme(isDark: boolean): WidgetTheme {
  return { ...(isDark ? dark : light) }
}
