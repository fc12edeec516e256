import { SETTINGS } from '../../../contracts/settings/settingsTable.ts'

type FontWindow = { queryLocalFonts?: () => Promise<{ family: string }[]> }

export const isFontFamilyName = (name: string): boolean =>
  SETTINGS.terminalFontFamily.schema.safeParse(name).success

export const canListLocalFonts = (): boolean => 'queryLocalFonts' in window

/**
 * Returns the installed fonts. The browser may ask the user for permission, and returns an empty list after a
 * refusal.
 */
export async function listLocalFontFamilies(): Promise<string[]> {
  const fonts = (await (window as FontWindow).queryLocalFonts?.()) ?? []
  return [...new Set(fonts.map(({ family }) => family))]
    .filter((family) => family && isFontFamilyName(family))
    .sort((a, b) => a.localeCompare(b))
}

export async function mayListLocalFonts(): Promise<boolean> {
  const status = await navigator.permissions.query({ name: 'local-fonts' as PermissionName })
  return status.state === 'granted'
}
