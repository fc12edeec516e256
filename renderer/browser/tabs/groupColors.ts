/*
 * Maps each tab group color to its hex value and its menu label; `satisfies` makes a color missing
 * from either table a type error.
 */
import type { BrowserTabGroupColor } from '../../contracts/records/hosts/browser.ts'
import { msg } from '../../frame/text/t.ts'

/** The colors for tab groups, in the order of the menu. */
export const BROWSER_GROUP_COLORS = {
  gray: '#9aa0a6',
  blue: '#3b82f6',
  red: '#ef4444',
  yellow: '#eab308',
  green: '#22c55e',
  cyan: '#06b6d4',
  purple: '#7d6cf6',
  orange: '#f97316',
} satisfies Record<BrowserTabGroupColor, string>

export const BROWSER_GROUP_COLOR_NAMES = {
  gray: msg('Grey'),
  blue: msg('Blue'),
  red: msg('Red'),
  yellow: msg('Yellow'),
  green: msg('Green'),
  cyan: msg('Cyan'),
  purple: msg('Purple'),
  orange: msg('Orange'),
} satisfies Record<BrowserTabGroupColor, unknown>

/**
 * Accepts any string: a name without an entry, such as 'pink', gets the gray '#9aa0a6'.
 */
export const browserGroupColor = (name: string): string =>
  BROWSER_GROUP_COLORS[name as BrowserTabGroupColor] ?? BROWSER_GROUP_COLORS.gray
