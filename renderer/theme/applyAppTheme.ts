import { isRecord } from '../contracts/helpers/isRecord.ts'
import { type CustomTheme, sanitizeCustomThemes } from '../contracts/settings/customTheme.ts'
import { readSettingsCopy } from '../contracts/settings/settingsCopy.ts'
import {
  deriveThemePalette,
  THEME_VARIABLES,
  type ThemeAppearance,
  type ThemeVariables,
} from './deriveThemePalette.ts'
import { THEME_PRESETS, type ThemePreset } from './themePresets.ts'

export type ThemeMode = ThemeAppearance | 'system'

export interface DerivedThemePreset {
  id: string
  label: string
  light: ThemeVariables
  dark: ThemeVariables
}

export const deriveThemePreset = ({ id, label, light, dark }: ThemePreset): DerivedThemePreset => ({
  id,
  label,
  light: deriveThemePalette(light, 'light'),
  dark: deriveThemePalette(dark, 'dark'),
})

const derived = new Map<string, DerivedThemePreset>()

/** Derived on first use: deriving all presets would delay a window's first paint. */
function builtInPreset(id: string): DerivedThemePreset | undefined {
  const preset = derived.has(id) ? undefined : THEME_PRESETS.find((one) => one.id === id)
  if (preset) derived.set(id, deriveThemePreset(preset))
  return derived.get(id)
}

const defaultPreset = () => builtInPreset('default')!

/** Former ids of themes, which stored settings may still contain. */
const FORMER_IDS: Record<string, string> = { 'embervale-legacy': 'quorvane-legacy' }

/** A custom theme takes precedence over a built-in one. An unknown id selects the default. */
export function resolveThemePreset(
  presetId: string,
  customThemes: readonly CustomTheme[] = [],
): DerivedThemePreset {
  const custom = customThemes.find((theme) => theme.id === presetId)
  if (custom) return deriveThemePreset(custom)
  return builtInPreset(FORMER_IDS[presetId] ?? presetId) ?? defaultPreset()
}

/**
 * Sets the preset's colours on an element. For the default preset, removes them instead, so that those of the
 * style sheet apply.
 */
export function applyThemePreset(
  element: HTMLElement,
  appearance: ThemeAppearance,
  presetId: string,
  customThemes: readonly CustomTheme[] = [],
): void {
  const preset = resolveThemePreset(presetId, customThemes)
  const isDefault = preset === defaultPreset()
  for (const name of THEME_VARIABLES) {
    if (isDefault) element.style.removeProperty(name)
    else element.style.setProperty(name, preset[appearance][name])
  }
}

/**
 * Stores the theme's background colour. At the next start, an inline script paints the page with it before
 * any module runs.
 */
export function writeBootThemeCache(
  appearance: ThemeAppearance,
  presetId: string,
  customThemes: readonly CustomTheme[] = [],
): void {
  const bg = resolveThemePreset(presetId, customThemes)[appearance]['--background']
  try {
    localStorage.setItem('quorvane-boot', JSON.stringify({ appearance, bg }))
  } catch {
    // Storage is blocked, so the next start shows a dark page until the settings have been read.
  }
}

export function prefersDarkColorScheme(): boolean {
  try {
    return window.matchMedia('(prefers-color-scheme: dark)').matches
  } catch {
    return true
  }
}

export function resolveThemeAppearance(mode: ThemeMode, prefersDark: boolean): ThemeAppearance {
  if (mode !== 'system') return mode
  return prefersDark ? 'dark' : 'light'
}

/** Applies a theme to the page's root element: its attributes and its colours. */
export function markTheme(
  root: HTMLElement,
  appearance: ThemeAppearance,
  presetId: string,
  customThemes: readonly CustomTheme[],
): void {
  root.classList.remove('light', 'dark')
  root.classList.add(appearance)
  root.dataset.theme = appearance
  root.dataset.themePreset = presetId
  applyThemePreset(root, appearance, presetId, customThemes)
  // Phones use this colour for the bars around the page.
  const background = resolveThemePreset(presetId, customThemes)[appearance]['--background']
  root.querySelector('meta[name="theme-color"]')?.setAttribute('content', background)
}

/** Applies the theme of the last session, before the first render. */
export function applyStoredAppTheme(): void {
  const settings = readSettingsCopy()
  // Without stored settings, the page stays as the inline scripts have painted it.
  if (!isRecord(settings)) return
  const { themeMode, themePreset, customThemes } = settings
  const mode = themeMode === 'light' || themeMode === 'system' ? themeMode : 'dark'
  markTheme(
    document.documentElement,
    resolveThemeAppearance(mode, prefersDarkColorScheme()),
    typeof themePreset === 'string' ? themePreset : 'default',
    sanitizeCustomThemes(customThemes),
  )
}
