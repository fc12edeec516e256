/*
 * Expands a theme palette into a value for each name in THEME_VARIABLES. The opaque backgrounds
 * are settled first, because the muted and placeholder text colours are then chosen against them
 * with contrast floors. Colours whose contrast matters here are computed in code, while plain
 * tints and translucent colours are written as color-mix expressions that the browser resolves.
 */
import type { ThemePalette } from '../contracts/settings/customTheme.ts'
import { contrastRatio, findReadableMix, mixColors } from './colors.ts'

export type ThemeAppearance = 'light' | 'dark'

/**
 * ThemeVariables takes its keys from this list, so a name added here fails the type check until
 * deriveThemePalette returns a value for it.
 */
export const THEME_VARIABLES = [
  '--background',
  '--foreground',
  '--surface',
  '--surface-secondary',
  '--content-surface-fill',
  '--surface-tertiary',
  '--overlay',
  '--muted',
  '--scrollbar',
  '--default',
  '--accent',
  '--accent-foreground',
  '--field-background',
  '--field-foreground',
  '--field-placeholder',
  '--field-border',
  '--segment',
  '--border',
  '--separator',
  '--sidebar-background',
  '--sidebar-panel-background',
  '--sidebar-row-hover',
  '--sidebar-row-active',
  '--sidebar-row-active-override',
  '--content-background',
  '--composer-surface',
] as const

export type ThemeVariables = Record<(typeof THEME_VARIABLES)[number], string>

/** Mixes `percent` of a colour with the base colour. */
const over = (color: string, percent: number, base: string) =>
  `color-mix(in oklab, ${color} ${percent}%, ${base} ${Math.round((100 - percent) * 10) / 10}%)`

const fade = (color: string, percent: number) => `color-mix(in oklab, ${color} ${percent}%, transparent)`

/**
 * Derives the interface's colours from the few that a theme defines. Only the status colours, such as red for
 * errors, are the same in all themes.
 */
export function deriveThemePalette(palette: ThemePalette, appearance: ThemeAppearance): ThemeVariables {
  const { bg, surface, fg, accent, accentFg, border } = palette
  const isDark = appearance === 'dark'
  const sidebar = palette.sidebar ?? surface
  const content = palette.content ?? bg

  // The tint is kept if the text reaches a contrast ratio of 9 on it. Below that, the plain
  // surface takes its place, and contentFill builds on whichever was chosen.
  const tint = mixColors(fg, surface, isDark ? 0.06 : 0.085)
  const base = contrastRatio(tint, fg) >= 9 ? tint : surface
  const contentFill = isDark ? mixColors('#000000', base, 0.05) : base

  const panel = palette.sidebarFill ? sidebar : content
  const rowTint = mixColors(fg, panel, 0.075)
  // A dark theme's active row takes the content fill if that differs from the panel at least as
  // much as the row tint does. On a tie, the content fill wins.
  const standsOut = contrastRatio(panel, contentFill) >= contrastRatio(panel, rowTint)
  const darkRowActive = standsOut ? contentFill : rowTint

  const composer = palette.composer ?? contentFill
  const fieldBase = mixColors(fg, surface, isDark ? 0.02 : 0.07)
  const fieldPercent = isDark ? 6.5 : 7.5
  // The field background is translucent, so the placeholder meets a different colour over each
  // surface. This mixes the opaque counterpart from the same percentage as --field-background, 6.5
  // / 100 = 0.065 in a dark theme. Change both together through fieldPercent.
  const onField = (color: string) => ({ color: mixColors(fg, color, fieldPercent / 100), floor: 5 })

  const muted = findReadableMix(
    fg,
    [
      { color: bg, floor: 4.5 },
      { color: content, floor: 4.5 },
      { color: surface, floor: 4 },
      { color: contentFill, floor: 4.5 },
      { color: sidebar, floor: 4 },
    ],
    { min: 0.3, max: 0.85 },
  ).color
  const placeholder = findReadableMix(
    fg,
    [onField(content), onField(contentFill), onField(fieldBase), { color: composer, floor: 5 }],
    { min: 0.3, max: 1 },
  ).color

  return {
    '--background': bg,
    '--foreground': fg,
    '--surface': surface,
    '--surface-secondary': over(surface, 92, fg),
    '--content-surface-fill': contentFill,
    '--surface-tertiary': over(surface, 85, fg),
    '--overlay': over(surface, isDark ? 98 : 93, fg),
    '--muted': muted,
    '--scrollbar': fade(muted, 60),
    '--default': over(surface, isDark ? 86 : 82, fg),
    '--accent': accent,
    '--accent-foreground': accentFg,
    '--field-background': fade(fg, fieldPercent),
    '--field-foreground': fg,
    '--field-placeholder': placeholder,
    '--field-border': fade(border, 70),
    '--segment': surface,
    '--border': border,
    '--separator': fade(border, 75),
    '--sidebar-background': sidebar,
    '--sidebar-panel-background': panel,
    '--sidebar-row-hover': fade(fg, isDark ? 3.5 : 6),
    '--sidebar-row-active': palette.sidebarRowActive ?? (isDark ? darkRowActive : fade(fg, 11)),
    '--sidebar-row-active-override': palette.sidebarRowActive ?? '',
    '--content-background': content,
    '--composer-surface': composer,
  }
}
