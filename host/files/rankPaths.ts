export type Candidate = {
  path: string
  type: 'file' | 'directory'
  /** The normalised path, for comparison with the query. */
  folded: string
}

export const toCandidate = (path: string, type: Candidate['type']): Candidate => ({
  path,
  type,
  folded: fold(path),
})

/**
 * Returns the best matches for the query, best first. Without a query, entries in the topmost folders come
 * first.
 */
export function rankPaths(candidates: readonly Candidate[], query: string, limit: number): Candidate[] {
  const words = query.trim().replaceAll('\\', '/').split(/\s+/).map(fold)
  // If the query has capitals, paths that contain exactly these rank higher: "READ" finds README.md before a
  // folder named `reads`.
  const capitals = /\p{Lu}/u.test(query) ? query.trim() : undefined
  const best: Scored[] = []
  for (const candidate of candidates) {
    const found = scoreWords(candidate.folded, words)
    if (found === undefined) continue
    const score = capitals && candidate.path.includes(capitals) ? found + 50 : found
    // Insert into the short list of results. Sorting all candidates would be wasteful.
    let place = best.length
    while (place > 0 && isBetter({ candidate, score }, best[place - 1]!)) place -= 1
    if (place >= limit) continue
    best.splice(place, 0, { candidate, score })
    if (best.length > limit) best.pop()
  }
  // If any path contains the query as typed, drop those that only contain its letters with others in between.
  const hasWhole = (best[0]?.score ?? 0) >= WHOLE
  return best.filter(({ score }) => !hasWhole || score >= WHOLE).map(({ candidate }) => candidate)
}

/** The lowest score of paths that contain the query as typed. */
const WHOLE = 400

type Scored = { candidate: Candidate; score: number }

function isBetter(one: Scored, other: Scored): boolean {
  if (one.score !== other.score) return one.score > other.score
  const [path, otherPath] = [one.candidate.path, other.candidate.path]
  return path.length === otherPath.length ? path < otherPath : path.length < otherPath.length
}

/** Removes accents, case and blanks, which people rarely type when they search. */
function fold(text: string): string {
  const plain = /[^\0-\x7f]/.test(text) ? text.normalize('NFD').replace(/\p{M}/gu, '').normalize('NFC') : text
  return plain.toLowerCase().replaceAll('ß', 'ss').replace(/\s+/g, '')
}

/**
 * Scores a query of one or several words. Several words match if the path contains them as one name, or each
 * of them anywhere.
 *
 * For a single word, it is enough that the path contains its letters in this order. With several words,
 * nearly every long path would match like that.
 */
function scoreWords(path: string, words: readonly string[]): number | undefined {
  const together = words.join('')
  const asOne = scorePath(path, together)
  if (asOne !== undefined) return asOne
  if (words.length === 1) return scoreScattered(path, together)
  const scores = words.map((word) => scorePath(path, word) ?? -Infinity)
  const worst = Math.min(...scores)
  return worst === -Infinity ? undefined : worst - 100
}

/**
 * Scores a path that contains the query as typed; otherwise returns undefined. Matches in the file name
 * rank above those in its folders.
 */
function scorePath(path: string, wanted: string): number | undefined {
  const nameStart = path.lastIndexOf('/') + 1
  if (wanted === '') return -path.split('/').length
  const name = path.slice(nameStart)
  if (name === wanted) return 1000
  // Prefer the shorter name, so that a module comes before its test.
  const rest = Math.min(name.length - wanted.length, 99)
  if (name.startsWith(wanted)) return 900 - rest
  const inName = name.indexOf(wanted)
  if (inName > 0) return (isWordStart(name, inName) ? 800 : 700) - rest
  const inPath = path.lastIndexOf(wanted)
  if (inPath < 0) return undefined
  return isWordStart(path, inPath) ? 600 : 500
}

/** Scores a path that contains the query's letters in order; otherwise returns undefined. */
function scoreScattered(path: string, wanted: string): number | undefined {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const spread = spreadOf(name, wanted) ?? spreadOf(path, wanted)
  return spread === undefined ? undefined : Math.max(0, WHOLE - spread)
}

const isWordStart = (text: string, index: number) => index === 0 || /[/._\- ]/.test(text[index - 1]!)

/** Counts the other characters between the matched ones. */
function spreadOf(text: string, wanted: string): number | undefined {
  const first = text.indexOf(wanted[0]!)
  let at = first - 1
  for (const character of wanted) {
    at = text.indexOf(character, at + 1)
    if (at < 0) return undefined
  }
  return at - first + 1 - wanted.length
}
