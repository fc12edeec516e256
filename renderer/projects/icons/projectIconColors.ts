import { msg } from '../../frame/text/t.ts'

export const PROJECT_ICON_COLORS = [
  { id: 'red', label: msg('Red') },
  { id: 'orange', label: msg('Orange') },
  { id: 'amber', label: msg('Amber') },
  { id: 'green', label: msg('Green') },
  { id: 'teal', label: msg('Teal') },
  { id: 'blue', label: msg('Blue') },
  { id: 'violet', label: msg('Violet') },
  { id: 'pink', label: msg('Pink') },
].map((color) => ({ ...color, css: `var(--project-icon-${color.id})` }))

/**
 * Converts a project's stored icon color to CSS. It is an id in the palette or six lower-case hexadecimal
 * digits.
 */
export function projectIconColorCss(value: string | undefined): string | undefined {
  return PROJECT_ICON_COLORS.find(({ id }) => id === value)?.css ?? customIconColorCss(value)
}

export const isCustomHexColor = (value: string | undefined) => /^[0-9a-f]{6}$/.test(value ?? '')
export const customIconColorCss = (value: string | undefined) =>
  isCustomHexColor(value) ? `#${value}` : undefined
export const normalizeHexColor = (picked: string) => picked.replace('#', '').toLowerCase()
