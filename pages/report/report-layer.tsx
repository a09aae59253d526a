import { createContext, useContext, useLayoutEffect, useState, type CSSProperties, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { openLayer } from './layer-stack'
import { buildWidgetTheme, type WidgetTheme } from './widget-theme'

export interface WidgetLook { isDark: boolean; theme: WidgetTheme }

/** Given by whoever opens the widget. */
export const WidgetLookContext = createContext<WidgetLook>({ isDark: false, theme: buildWidgetTheme(false) })
export const useWidgetTheme = () => useContext(WidgetLookContext).theme

/** The application's controls show the widget's colours, because they take theirs from these variables. */
const colours = (theme: WidgetTheme) => ({
  '--background': theme.bg,
  '--surface': theme.inputBg,
  '--surface-hover': theme.bgSecondary,
  '--popover': theme.bg,
  '--muted': theme.bgSecondary,
  '--foreground': theme.text,
  '--popover-foreground': theme.text,
  '--muted-foreground': theme.textMuted,
  '--faint-foreground': theme.textMuted,
  '--border': theme.border,
  '--border-strong': theme.inputBorder,
  '--accent': theme.accent,
  '--accent-hover': theme.accent,
  '--accent-foreground': theme.accentText,
}) as CSSProperties

/** Over everything that is there, toasts among it: nobody could close them meanwhile. The rest of the page takes no clicks and no keys until it has gone. */
export function ReportLayer({ children }: { children: ReactNode }) {
  const { isDark, theme } = useContext(WidgetLookContext)
  const [element, setElement] = useState<HTMLElement | null>(null)
  useLayoutEffect(() => {
    const layer = openLayer()
    setElement(layer.element)
    return layer.close
  }, [])
  return element && createPortal(
    <div className={isDark ? 'dark' : undefined}>
      <div style={colours(theme)} className="fixed inset-0 z-[1000000000] text-foreground">{children}</div>
    </div>,
    element,
  )
}
