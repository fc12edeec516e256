import { createContext, useContext } from 'react'
import type { ThemeAppearance } from '../../theme/deriveThemePalette.ts'

export const ResolvedThemeContext = createContext<ThemeAppearance>('dark')

/** Whether the window is light or dark, for what CSS can't style, such as highlighters and terminals. */
export const useResolvedTheme = (): ThemeAppearance => useContext(ResolvedThemeContext)
