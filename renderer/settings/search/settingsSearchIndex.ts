import type { SettingsSearchEntry } from './defineRows.ts'

/** The rows of every page, one page a line. The order decides among equal results. */
const PAGES: Record<string, SettingsSearchEntry>[] = []

export const SETTINGS_SEARCH_INDEX: readonly SettingsSearchEntry[] = PAGES.flatMap((rows) =>
  Object.values(rows),
)
