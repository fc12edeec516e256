/*
 * Finds settings rows for a typed text and returns them best first. Rows that this window can't
 * show are dropped before the scoring, and the rest are matched by translated title, description
 * and keywords together.
 */
import { t } from '../../frame/text/t.ts'
import { prepareSearchQuery, scoreSearchFields } from '../../shell/search/searchMatching.ts'
import type { NamedSectionId } from '../sections.ts'
import { isSettingsEntryVisible, type SettingsSearchEntry, type WindowKind } from './defineRows.ts'
import { SETTINGS_SEARCH_INDEX } from './settingsSearchIndex.ts'

export type SettingsSearchResult = {
  section: NamedSectionId
  anchor: string
  title: string
  /** The description, if the title alone doesn't explain the match. */
  snippet: string | undefined
  score: number
}

const SNIPPET_LENGTH = 64

export function searchSettings(
  text: string,
  { index = SETTINGS_SEARCH_INDEX, ...kind }: WindowKind & { index?: readonly SettingsSearchEntry[] },
): SettingsSearchResult[] {
  // The query and the fields both pass through unifySpelling, so "colour" and "color" meet as
  // "color". Changing only one side would break the match.
  const query = prepareSearchQuery(unifySpelling(text))
  // A blank search lists nothing, not every row.
  if (query.terms.length === 0) return []
  return index
    .filter((entry) => isSettingsEntryVisible(entry, kind))
    .flatMap(({ section, anchor, keywords, ...entry }) => {
      const title = t(entry.title)
      const description = entry.description ? t(entry.description) : ''
      const titleField = { text: unifySpelling(title), fuzzy: true }
      const score = scoreSearchFields(
        [titleField, ...[description, keywords].map((text) => ({ text: unifySpelling(text), weight: 0.4 }))],
        query,
      )
      if (score === null) return []
      // Scores the title again by itself. For "theme dark", a row titled Theme with the
      // description "Light or dark." matches as a whole but not by title, so it gets the snippet.
      const needsSnippet = description && scoreSearchFields([titleField], query) === null
      return {
        section,
        anchor,
        title,
        score,
        snippet: needsSnippet ? truncateSettingsSnippet(description) : undefined,
      }
    })
    .sort((a, b) => b.score - a.score)
}

/** Lets a search for "color" find "colour", too. */
const unifySpelling = (text = '') => text.replace(/colour/gi, 'color').replace(/grey/gi, 'gray')

function truncateSettingsSnippet(text: string): string {
  return text.length <= SNIPPET_LENGTH ? text : `${text.slice(0, SNIPPET_LENGTH).trimEnd()}…`
}
