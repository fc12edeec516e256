import { HostError } from '../http/hostError.ts'

/**
 * A state of the pattern automaton. With `takes` it consumes one matching character; without it,
 * `next` is reached immediately.
 */
type Step = { id: number; takes?: (character: string) => boolean; next: Step[] }

/** The set of states that the patterns can be in after some characters. `after` caches the transitions. */
type Progress = { steps: Step[]; isMatch: boolean; after: Map<string, Progress> }

const MAX_LENGTH = 5_000
const MAX_REMEMBERED = 5_000

/**
 * Returns a test for paths with `/`, using the exclude patterns known from editors: `*` and `?` within a
 * name, `**` across folders, `[a-z]` and `[!a]` for character classes, `{a,b}` for alternatives. A pattern
 * that matches a folder also matches everything inside it.
 *
 * Simulates all alternatives in parallel. A backtracking regular expression could
 * take years for some patterns.
 */
export function globPattern(patterns: readonly string[]): (path: string) => boolean {
  if (patterns.join().length > MAX_LENGTH) {
    throw new HostError(400, 'invalid_request', 'The patterns to exclude are too long.')
  }
  const { first, end } = compile(patterns.map((pattern) => pattern.replace(/^\/+|\/+$/g, '')).filter(Boolean))
  const remembered = new Map<string, Progress>()

  function progressAt(places: Step[]): Progress {
    const reached = new Set(places)
    for (const step of reached) if (!step.takes) for (const next of step.next) reached.add(next)
    const steps = [...reached].filter((step) => step.takes).sort((a, b) => a.id - b.id)
    const isMatch = reached.has(end)
    const key = `${isMatch} ${steps.map(({ id }) => id).join()}`
    const progress = remembered.get(key) ?? { steps, isMatch, after: new Map() }
    remembered.set(key, progress)
    if (remembered.size <= MAX_REMEMBERED) return progress
    throw new HostError(400, 'invalid_request', 'The patterns to exclude are too complex.')
  }

  const start = progressAt(first)
  return (path) => {
    let progress = start
    for (const character of path) {
      if (character === '/' && progress.isMatch) return true
      let next = progress.after.get(character)
      if (!next) {
        next = progressAt(progress.steps.flatMap((step) => (step.takes!(character) ? step.next : [])))
        progress.after.set(character, next)
      }
      progress = next
    }
    return progress.isMatch
  }
}

const PARTS = /\*\*\/|\*\*|\[[!^]?\]?[^\]/]*\]|\{[^{}]*\}|./gsu
const inName = (character: string) => character !== '/'

function compile(patterns: readonly string[]): { first: Step[]; end: Step } {
  let count = 0
  const step = (next: Step[], takes?: Step['takes']): Step => ({ id: (count += 1), takes, next })
  const literal = (wanted: string, next: Step) => step([next], (character) => character === wanted)
  const repeat = (takes: Step['takes'], next: Step) => {
    const loop = step([next])
    loop.next.push(step([loop], takes))
    return loop
  }
  const anything = (next: Step) => repeat(() => true, next)

  const sequence = (pattern: string, last: Step): Step =>
    (pattern.match(PARTS) ?? []).reduceRight((next: Step, part: string) => {
      if (part === '**/') return step([next, anything(literal('/', next))])
      if (part === '**') return anything(next)
      if (part === '*') return repeat(inName, next)
      if (part === '?') return step([next], inName)
      if (/^\[.+\]$/s.test(part)) return step([next], oneOf(part.slice(1, -1)))
      if (!/^\{.*\}$/s.test(part)) return literal(part, next)
      const choices = part.slice(1, -1).split(',')
      return step(choices.map((choice) => sequence(choice, next)))
    }, last)

  const end = step([])
  return { first: patterns.map((pattern) => sequence(pattern, end)), end }
}

/** Parses a character class: characters and ranges, negated by a leading `!` or `^`. */
function oneOf(listed: string): (character: string) => boolean {
  const isOpposite = /^[!^]/.test(listed)
  const ranges = (isOpposite ? listed.slice(1) : listed).match(/.-.|./gsu) ?? []
  const isListed = (character: string) =>
    ranges.some((range) => {
      const [from, , to = from] = Array.from(range)
      return character >= from! && character <= to!
    })
  return (character) => inName(character) && isListed(character) !== isOpposite
}
