export type PreparedSearchQuery = { text: string; terms: string[] }
export type SearchField = { text: string | null | undefined; weight?: number; fuzzy?: boolean }
/** Offsets in the displayed text. `end` is exclusive. */
export type MatchRange = { start: number; end: number }

const NOT_ASCII = /\P{ASCII}/u
const LETTER_OR_NUMBER = /[\p{L}\p{N}]/u
const ONE_WORD = /^[\p{L}\p{N}]+$/u
const MAX_FUZZY_GAP = 32

/** Removes accents and case. */
export function normalizeSearchText(text: string): string {
  if (!NOT_ASCII.test(text)) return text.toLowerCase()
  const plain = text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()
  // The Greek letter sigma has another form at the end of a word. A query may end in the middle of a word, so
  // treat both forms as equal.
  return plain.replaceAll('ς', 'σ').replaceAll('ß', 'ss')
}

export function prepareSearchQuery(raw: string): PreparedSearchQuery {
  const text = normalizeSearchText(raw.trim())
  return { text, terms: text.split(/\s+/).filter(Boolean) }
}

/** Returns how well the fields match a query, or null if one of its words is in none of them. */
export function scoreSearchFields(fields: readonly SearchField[], query: PreparedSearchQuery): number | null {
  if (query.terms.length === 0) return 0
  const plain = fields.map(({ text, weight = 1, fuzzy = false }) => ({
    text: normalizeSearchText(text ?? ''),
    weight,
    fuzzy,
  }))
  let total = 0
  for (const term of query.terms) {
    const best = Math.max(0, ...plain.map(({ text, weight, fuzzy }) => scoreTerm(text, term, fuzzy) * weight))
    if (best === 0) return null
    total += best
  }
  const main = plain.filter(({ weight }) => weight >= 1)
  if (main.some(({ text }) => text === query.text)) return total + 200
  return main.some(({ text }) => text.startsWith(query.text)) ? total + 60 : total
}

export function scoreFileEntry({ name, path }: { name: string; path: string }, query: PreparedSearchQuery) {
  return scoreSearchFields(
    [
      { text: name, fuzzy: true },
      { text: path, weight: 0.4, fuzzy: true },
    ],
    query,
  )
}

/** Returns the ranges to highlight in a text, sorted and merged. */
export function searchMatchRanges(text: string, query: PreparedSearchQuery, fuzzy = true): MatchRange[] {
  if (query.terms.length === 0) return []
  let plain = ''
  const origins: MatchRange[] = []
  // A letter and its accents belong together, so a highlight must not end between them.
  for (const { 0: letter, index: start } of text.matchAll(/\P{M}\p{M}*/gu)) {
    plain += normalizeSearchText(letter)
    while (origins.length < plain.length) origins.push({ start, end: start + letter.length })
  }
  const positions = new Set<number>()
  for (const term of query.terms) scoreTerm(plain, term, fuzzy, positions)
  const ranges: MatchRange[] = []
  for (const origin of origins.filter((_origin, position) => positions.has(position))) {
    const last = ranges.at(-1)
    if (last && origin.start <= last.end) last.end = origin.end
    else ranges.push({ ...origin })
  }
  return ranges
}

/** Returns 110 to 240 if the text contains the term, 20 to 70 if it has its letters in order, else 0. */
function scoreTerm(text: string, term: string, fuzzy: boolean, positions?: Set<number>): number {
  const at = text.indexOf(term)
  if (at >= 0) {
    if (positions) for (let offset = 0; offset < term.length; offset++) positions.add(at + offset)
    if (at === 0) return text === term ? 240 : 200
    return (LETTER_OR_NUMBER.test(text.charAt(at - 1)) ? 140 : 160) - Math.min(at, 30)
  }
  if (!fuzzy || term.length < 2) return 0
  const found = findScattered(text, term)
  if (!found) return 0
  const first = found[0] ?? 0
  const gap = gapOf(found)
  if (gap > MAX_FUZZY_GAP) return 0
  for (const index of found) positions?.add(index)
  return (first === 0 ? 70 : 60) - Math.min(first + gap, 40)
}

/**
 * Finds the letters of an abbreviation: the beginnings of words ("fub" for "Follow-up behaviour"), or a word
 * without some of its letters ("stngs"). Other positions don't count, because a long title contains almost
 * any few letters.
 */
function findScattered(text: string, term: string): number[] | undefined {
  const beginsWord = (index: number) => index === 0 || !LETTER_OR_NUMBER.test(text.charAt(index - 1))
  for (
    let start = text.indexOf(term.charAt(0));
    start >= 0;
    start = text.indexOf(term.charAt(0), start + 1)
  ) {
    if (!beginsWord(start)) continue
    const beginnings = findLetters(
      text,
      term,
      start,
      (index, last) => index === last + 1 || beginsWord(index),
    )
    if (beginnings) return beginnings
    const inWord = term.length > 2 && findLetters(text, term, start, () => true)
    if (
      inWord &&
      gapOf(inWord) <= (term.length === 3 ? 1 : term.length) &&
      ONE_WORD.test(text.slice(start, inWord.at(-1)))
    )
      return inWord
  }
  return undefined
}

function findLetters(
  text: string,
  term: string,
  start: number,
  accepts: (index: number, last: number) => boolean,
): number[] | undefined {
  const found = [start]
  for (let at = 1; at < term.length; at++) {
    const letter = term.charAt(at)
    const last = found.at(-1) ?? start
    let index = text.indexOf(letter, last + 1)
    while (index >= 0 && !accepts(index, last)) index = text.indexOf(letter, index + 1)
    if (index < 0) return undefined
    found.push(index)
  }
  return found
}

/** Returns how many letters of the text were skipped between those that match. */
const gapOf = (found: readonly number[]) => (found.at(-1) ?? 0) - (found[0] ?? 0) + 1 - found.length
