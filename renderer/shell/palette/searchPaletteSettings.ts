/*
 * Finds settings for the palette and turns them into result rows. A typed query goes through the
 * settings search, while an empty one in the 'settings' scope lists the whole index. Both paths
 * then pass the same filter for sections.
 */
import { t } from '../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { isSettingsEntryVisible, readWindowKind } from '../../settings/search/defineRows.ts'
import { searchSettings } from '../../settings/search/searchSettings.ts'
import { SETTINGS_SEARCH_INDEX } from '../../settings/search/settingsSearchIndex.ts'
import { isSettingsSectionVisible } from '../../settings/sections.ts'
import { type PaletteResult, type PaletteScope, scopeCovers } from './paletteResults.ts'

/**
 * Searches the settings. Without a query, returns all settings if the search is limited to them, otherwise
 * none.
 */
export function searchPaletteSettings(text: string, scope: PaletteScope): PaletteResult[] {
  if (!scopeCovers(scope, 'settings')) return []
  const options = readWindowKind()
  // In 'all', an empty query also goes to `searchSettings`. The listed entries all score 0, so
  // they keep the order of the index.
  const found =
    text.trim() || scope !== 'settings'
      ? searchSettings(text, options)
      : SETTINGS_SEARCH_INDEX.filter((entry) => isSettingsEntryVisible(entry, options)).map(
          ({ section, anchor, title, description }) => ({
            section,
            anchor,
            title: t(title),
            snippet: description && t(description),
            score: 0,
          }),
        )
  // Hides sections that don't fit the current transport, which the check of single entries above
  // doesn't replace.
  return found
    .filter(({ section }) => isSettingsSectionVisible(section, isRemoteHttpWebsocketTransport()))
    .map((setting) => ({ kind: 'setting', key: `setting:${setting.anchor}`, ...setting }))
}
