/*
 * Defines the color slots that the theme editor offers and computes the contrast between them. The
 * label table is the one list to maintain: the slot type and the list of slots follow from it, and
 * the palette schema decides which slots may stay empty.
 */
import {
  ThemeColorSchema,
  type ThemePalette,
  ThemePaletteSchema,
} from '../../../contracts/settings/customTheme.ts'
import { type Message, msg } from '../../../frame/text/t.ts'
import { contrastRatio } from '../../../theme/colors.ts'
import { deriveThemePalette, type ThemeAppearance } from '../../../theme/deriveThemePalette.ts'

/**
 * The order of the keys is the order of the fields in the editor. A key must also exist in the
 * palette schema, because isOptionalSlot looks it up there.
 */
export const SLOT_LABELS = {
  bg: msg('Background'),
  surface: msg('Surface'),
  fg: msg('Text'),
  accent: msg('Accent'),
  accentFg: msg('Text on accent'),
  border: msg('Border'),
  sidebar: msg('Sidebar'),
  content: msg('Content'),
  composer: msg('Composer'),
  sidebarRowActive: msg('Active sidebar row'),
}
export type PaletteSlot = keyof typeof SLOT_LABELS
export const PALETTE_SLOTS = Object.keys(SLOT_LABELS) as PaletteSlot[]

export const isThemeColor = (text: string | undefined): text is string =>
  ThemeColorSchema.safeParse(text).success
export const isOptionalSlot = (slot: PaletteSlot): boolean =>
  ThemePaletteSchema.shape[slot].safeParse(undefined).success

/** The minimum contrast for small text according to WCAG. */
export const MIN_CONTRAST_RATIO = 4.5

/**
 * Returns the contrast ratios of a palette that the user is editing. A ratio is null while one of its colors
 * is missing or invalid.
 */
export function paletteContrastRatios(
  palette: ThemePalette,
  appearance: ThemeAppearance,
): { label: Message; ratio: number | null }[] {
  // The defaults replace only undefined: without a content color, bg is used. A half-typed '#12'
  // is kept and gives null.
  const { fg, surface, content = palette.bg, sidebar = surface } = palette
  // This color is derived from the palette, so a single invalid slot makes its ratio null. The
  // other rows depend only on their own two colors.
  const muted = ThemePaletteSchema.safeParse(palette).success
    ? deriveThemePalette(palette, appearance)['--muted']
    : undefined
  const check = (label: Message, text: string | undefined, ground: string | undefined) => ({
    label,
    ratio: isThemeColor(text) && isThemeColor(ground) ? contrastRatio(text, ground) : null,
  })
  // Keep the number and order of rows independent of the palette, since ThemeContrastTable pairs
  // light and dark by index.
  return [
    check(SLOT_LABELS.content, fg, content),
    check(msg('Muted text'), muted, content),
    check(SLOT_LABELS.surface, fg, surface),
    check(SLOT_LABELS.sidebar, fg, sidebar),
    check(SLOT_LABELS.composer, fg, palette.composer),
    check(SLOT_LABELS.sidebarRowActive, fg, palette.sidebarRowActive),
    check(SLOT_LABELS.accentFg, palette.accentFg, palette.accent),
  ]
}
