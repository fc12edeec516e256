import {
  countTextMatches,
  findTextRanges,
  scrollRangeIntoView,
  setFindHighlights,
} from '../../shell/find/findInPage.ts'
import type { DiffLayout } from '../diff/DiffLinesView.tsx'
import { type GitDiffEntry, REVEAL_DIFF_EVENT } from '../overlay/diffEntries.ts'
import {
  type DiffSearchLine,
  diffSearchLinesFromDom,
  diffSearchLinesFromText,
  SEARCHED_TEXT,
} from './diffSearchLines.ts'
import type { LargeDiffMatch } from './searchLargeDiff.ts'

/**
 * A match of the search. It is either in a file's visible diff, or in a snippet of a diff that is too large
 * to show.
 */
export type DiffFindMatch = { id: string; entry: GitDiffEntry } & (
  | { selector: string; occurrence: number; preview?: undefined }
  | { selector?: undefined; preview: LargeDiffMatch }
)

export type DiffSearch = {
  query: string
  caseSensitive: boolean
  entries: readonly GitDiffEntry[]
  layout: DiffLayout
  /** The matches in files that are too large to show, keyed by file. */
  largeMatches: ReadonlyMap<string, LargeDiffMatch[]> | undefined
}

/** Searches the files in a scroll container, whether they are rendered or not. */
export function createDiffFinder(container: HTMLElement, search: DiffSearch) {
  const { query, caseSensitive, entries, layout, largeMatches } = search
  const fromText = new Map<GitDiffEntry, DiffFindMatch[]>()

  const sectionsByKey = () =>
    new Map(
      Array.from(container.querySelectorAll<HTMLElement>('[data-diff-key]'), (one) => [
        one.dataset.diffKey,
        one,
      ]),
    )

  const matchesIn = (entry: GitDiffEntry, lines: DiffSearchLine[]): DiffFindMatch[] =>
    lines.flatMap(({ selector, text }) =>
      Array.from({ length: countTextMatches(text, query, caseSensitive) }, (_, occurrence) => ({
        id: [entry.key, selector, occurrence].join('\0'),
        entry,
        selector,
        occurrence,
      })),
    )

  function matchesOf(entry: GitDiffEntry, section: HTMLElement | undefined): DiffFindMatch[] {
    const drawn = section && diffSearchLinesFromDom(section)
    if (drawn) return matchesIn(entry, drawn)
    if (!fromText.has(entry)) {
      const previews = (largeMatches?.get(entry.key) ?? []).map((preview) => ({
        id: [entry.key, preview.side, preview.line].join('\0'),
        entry,
        preview,
      }))
      fromText.set(entry, [...matchesIn(entry, diffSearchLinesFromText(entry, layout)), ...previews])
    }
    return fromText.get(entry)!
  }

  return {
    /** Returns the matches in the order in which the page shows them. */
    listMatches(): DiffFindMatch[] {
      if (!query) return []
      const sections = sectionsByKey()
      return entries.flatMap((entry) => matchesOf(entry, sections.get(entry.key)))
    },

    /** Highlights all rendered matches. With `follows`, also opens the match's file and scrolls to it. */
    show(match: DiffFindMatch | undefined, follows: boolean): void {
      const rangesIn = (element: Element) => findTextRanges(element, query, caseSensitive)
      const section = match && sectionsByKey().get(match.entry.key)
      const line = match?.selector && section?.querySelector(match.selector)
      const current = match?.selector && line ? rangesIn(line)[match.occurrence] : undefined
      const drawn = query ? Array.from(container.querySelectorAll(SEARCHED_TEXT)) : []
      const withMatch = drawn.filter(
        ({ textContent }) => countTextMatches(textContent, query, caseSensitive) > 0,
      )
      setFindHighlights(withMatch.flatMap(rangesIn), current)
      if (!follows || !section) return
      section.dispatchEvent(new Event(REVEAL_DIFF_EVENT))
      if (current) scrollRangeIntoView(container, current, { horizontally: true })
      else container.scrollTop += section.getBoundingClientRect().top - container.getBoundingClientRect().top
    },
  }
}
