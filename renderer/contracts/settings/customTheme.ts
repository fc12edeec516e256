import * as z from 'zod'
import { parseJson } from '../helpers/parseJson.ts'
import { flag } from '../kit.ts'

export const ThemeColorSchema = z.string().regex(/^#(?:[0-9a-fA-F]{3}|[0-9a-fA-F]{6})$/)

/** The order of the members determines their order in an exported file. */
export const ThemePaletteSchema = z.object({
  bg: ThemeColorSchema,
  surface: ThemeColorSchema,
  fg: ThemeColorSchema,
  accent: ThemeColorSchema,
  accentFg: ThemeColorSchema,
  border: ThemeColorSchema,
  sidebar: ThemeColorSchema.optional(),
  content: ThemeColorSchema.optional(),
  composer: ThemeColorSchema.optional(),
  sidebarFill: flag.optional(),
  sidebarRowActive: ThemeColorSchema.optional(),
})
export type ThemePalette = z.infer<typeof ThemePaletteSchema>

const themeFile = {
  version: z.literal(1),
  label: z
    .string()
    .trim()
    .refine((label) => label.length >= 1 && label.length <= 80, 'must have 1 to 80 characters'),
  light: ThemePaletteSchema,
  dark: ThemePaletteSchema,
}

/** A theme in the form that users share, without the id that it has on this host. */
export const ThemeFileSchema = z.object(themeFile)
export type ThemeFile = z.infer<typeof ThemeFileSchema>

export const CustomThemeSchema = z.object({
  id: z.string().regex(/^custom:[a-z0-9-]{1,80}$/),
  ...themeFile,
})
export type CustomTheme = z.infer<typeof CustomThemeSchema>

export const MAX_CUSTOM_THEMES = 100

/** Removes invalid and duplicate themes, so that one bad theme doesn't discard the others. */
export function sanitizeCustomThemes(value: unknown): CustomTheme[] {
  if (!Array.isArray(value)) return []
  const themes = new Map<string, CustomTheme>()
  for (const entry of value.slice(0, MAX_CUSTOM_THEMES)) {
    const theme = CustomThemeSchema.safeParse(entry)
    if (theme.success && !themes.has(theme.data.id)) themes.set(theme.data.id, theme.data)
  }
  return [...themes.values()]
}

/** Returns the list with this theme, or undefined if the theme is invalid or the list is full. */
export function withCustomTheme(
  themes: readonly CustomTheme[],
  theme: CustomTheme,
): CustomTheme[] | undefined {
  const parsed = CustomThemeSchema.safeParse(theme)
  if (!parsed.success) return undefined
  if (themes.some((other) => other.id === theme.id)) {
    return themes.map((other) => (other.id === theme.id ? parsed.data : other))
  }
  return themes.length < MAX_CUSTOM_THEMES ? [...themes, parsed.data] : undefined
}

export const MAX_THEME_FILE_LENGTH = 32768

export function parseCustomThemeFile(text: string): ThemeFile | null {
  if (text.length > MAX_THEME_FILE_LENGTH) return null
  return ThemeFileSchema.safeParse(parseJson(text)).data ?? null
}

/** Throws if `parseCustomThemeFile` wouldn't accept the theme. */
export function serializeCustomThemeFile(theme: ThemeFile): string {
  return JSON.stringify(ThemeFileSchema.parse(theme), null, 2)
}
