/*
 * Searches settings entries by text and returns the hits with the highest score first.
 * searchSettings prepares the query, leaves out entries that isSettingsEntryVisible rejects, and
 * scores the title, description and keywords of the rest in one call. The caller can pass an index
 * of its own in the options.
 */
import { type Message, t } from '../frame/text/t.ts'
import { prepareSearchQuery, scoreSearchFields } from '../shell/search/searchMatching.ts'

export type SettingsSearchEntry = {
  section: string
  /** The `data-settings-anchor` of the row: "<section>.<setting>". */
  anchor: string
  title: Message
  description?: Message
  /** Not translated. */
  keywords?: string
  devOnly?: boolean
  desktopOnly?: boolean
  windowsOnly?: boolean
}

export type SettingsSearchOptions = {
  index?: readonly SettingsSearchEntry[]
  devMode?: boolean
  remoteSession?: boolean
  windows?: boolean
}

export type SettingsSearchResult = {
  section: string
  anchor: string
  title: string
  snippet: string | undefined
  score: number
}

/** One entry for each row of a settings page: a page adds its own when it is built. The order decides among equals. */
export const SETTINGS_SEARCH_INDEX: readonly SettingsSearchEntry[] = []

const SNIPPET_LENGTH = 64

export function searchSettings(text: string, options: SettingsSearchOptions = {}): SettingsSearchResult[] {
  const query = prepareSearchQuery(text)
  if (query.terms.length === 0) return []
  return (options.index ?? SETTINGS_SEARCH_INDEX)
    .filter((entry) => isSettingsEntryVisible(entry, options))
    .flatMap(({ section, anchor, keywords, ...entry }) => {
      const title = t(entry.title)
      const description = entry.description ? t(entry.description) : ''
      const titleField = { text: title, fuzzy: true }
      // The description and the keywords weigh 0.4, and only the title is matched fuzzily.
      const score = scoreSearchFields(
        [titleField, { text: description, weight: 0.4 }, { text: keywords, weight: 0.4 }],
        query,
      )
      if (score === null) return []
      // A null score for the title alone means that the match needed the description or the
      // keywords, so the description is shown to explain it.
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

export function isSettingsEntryVisible(
  entry: SettingsSearchEntry,
  { devMode, remoteSession, windows }: SettingsSearchOptions = {},
): boolean {
  // A flag only ever restricts, and missing options count as false. With no options, devOnly and
  // windowsOnly entries are hidden, but desktopOnly entries are shown.
  return (
    !(entry.devOnly && !devMode) && !(entry.desktopOnly && remoteSession) && !(entry.windowsOnly && !windows)
  )
}

function truncateSettingsSnippet(text: string): string {
  // A text of 64 characters stays whole. A longer one loses trailing spaces after the cut, so the
  // result has at most 65 characters.
  return text.length <= SNIPPET_LENGTH ? text : `${text.slice(0, SNIPPET_LENGTH).trimEnd()}…`
}
