export type Candidate = {
  path: string
  type: 'file' | 'directory'
  /** The path as it is compared with what was typed. */
  folded: string
}

export const toCandidate = (path: string, type: Candidate['type']): Candidate => ({
  path,
  type,
  folded: fold(path),
})

/** The best matches for what was typed, best first. Without a query, what lies nearest to the top. */
export function rankPaths(candidates: readonly Candidate[], query: string, limit: number): Candidate[] {
  const words = query.trim().replaceAll('\\', '/').split(/\s+/).map(fold)
  // Who types capitals means them: "READ" is the beginning of README.md, and not of a folder `reads`.
  const capitals = /\p{Lu}/u.test(query) ? query.trim() : undefined
  const best: Scored[] = []
  for (const candidate of candidates) {
    const found = scoreWords(candidate.folded, words)
    if (found === undefined) continue
    const score = capitals && candidate.path.includes(capitals) ? found + 50 : found
    // Nearly all come after the few that are shown, and needn't be sorted.
    let place = best.length
    while (place > 0 && isBetter({ candidate, score }, best[place - 1]!)) place -= 1
    if (place >= limit) continue
    best.splice(place, 0, { candidate, score })
    if (best.length > limit) best.pop()
  }
  // Who finds what was typed doesn't look for names that only have its letters somewhere.
  const hasWhole = (best[0]?.score ?? 0) >= WHOLE
  return best.filter(({ score }) => !hasWhole || score >= WHOLE).map(({ candidate }) => candidate)
}

/** From here on, the text stands in a path as it was typed. */
const WHOLE = 400

type Scored = { candidate: Candidate; score: number }

function isBetter(one: Scored, other: Scored): boolean {
  if (one.score !== other.score) return one.score > other.score
  const [path, otherPath] = [one.candidate.path, other.candidate.path]
  return path.length === otherPath.length ? path < otherPath : path.length < otherPath.length
}

/** Accents are written as part of their letter or after it, and few people type them, or blanks, when they search. */
function fold(text: string): string {
  const plain = /[^\0-\x7f]/.test(text) ? text.normalize('NFD').replace(/\p{M}/gu, '').normalize('NFC') : text
  return plain.toLowerCase().replaceAll('ß', 'ss').replace(/\s+/g, '')
}

/**
 * Several words are one name written with blanks, or parts of the path in any order. Their letters may not be scattered as
 * those of one word may: a long path has nearly any twenty letters somewhere.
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

/** Nothing when the text doesn't stand there as it is. Names count more than the folders they are in. */
function scorePath(path: string, wanted: string): number | undefined {
  const nameStart = path.lastIndexOf('/') + 1
  if (wanted === '') return -path.split('/').length
  const name = path.slice(nameStart)
  if (name === wanted) return 1000
  // A module comes before its test, whose folder may have the shorter path.
  const rest = Math.min(name.length - wanted.length, 99)
  if (name.startsWith(wanted)) return 900 - rest
  const inName = name.indexOf(wanted)
  if (inName > 0) return (isWordStart(name, inName) ? 800 : 700) - rest
  const inPath = path.lastIndexOf(wanted)
  if (inPath < 0) return undefined
  return isWordStart(path, inPath) ? 600 : 500
}

/** Nothing when the characters don't occur in this order. */
function scoreScattered(path: string, wanted: string): number | undefined {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const spread = spreadOf(name, wanted) ?? spreadOf(path, wanted)
  return spread === undefined ? undefined : Math.max(0, WHOLE - spread)
}

const isWordStart = (text: string, index: number) => index === 0 || /[/._\- ]/.test(text[index - 1]!)

/** How many other characters stand between those that were typed. */
function spreadOf(text: string, wanted: string): number | undefined {
  const first = text.indexOf(wanted[0]!)
  let at = first - 1
  for (const character of wanted) {
    at = text.indexOf(character, at + 1)
    if (at < 0) return undefined
  }
  return at - first + 1 - wanted.length
}
