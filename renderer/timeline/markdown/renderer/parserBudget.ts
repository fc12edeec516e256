import type { Nodes, Root } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import type { Construct, Extension, ParseContext, Resolver } from 'micromark-util-types'

/** A block of an ordinary answer takes a few milliseconds, and slow phones get through 100 letters in one. */
const BUDGET_MS = 400
const MS_PER_LETTER = 0.01
const STEPS_BETWEEN_LOOKS = 64
/** Drawing takes as long as there are elements, and the window stands still meanwhile. */
const MAX_NODES = 12_000

/** The text is to be shown as it was written. */
export class ParserBudgetError extends Error {
  override name = 'ParserBudgetError'

  constructor() {
    super('This text takes too long to read as Markdown.')
  }
}

/** For those who need only what a text consists of. Throws for one that takes too long or nests too deep. */
export const readMarkdown = (text: string): Root =>
  parseWithinBudget(text, () => fromMarkdown(text, { extensions: [parserBudget] }))

const MAX_REMEMBERED = 20
/** The beginnings of texts that took too long. An answer grows on, and is drawn again with each of its words. */
const refused = new Set<string>()

/** `parse` uses `parserBudget`. */
export function parseWithinBudget<Tree extends Nodes>(text: string, parse: () => Tree): Tree {
  for (const beginning of refused) if (text.startsWith(beginning)) throw new ParserBudgetError()
  lettersToParse = text.length
  try {
    const tree = parse()
    if (countNodes(tree) > MAX_NODES) throw new ParserBudgetError()
    return tree
  } catch (error) {
    refused.add(text.slice(0, Math.ceil(text.length * 0.9)))
    if (refused.size > MAX_REMEMBERED) refused.delete(refused.values().next().value!)
    throw error
  }
}

/** Without recursion: a text may nest deeper than the stack. */
function countNodes(tree: Nodes): number {
  const pending = [tree]
  let count = 0
  for (let node = pending.pop(); node && count <= MAX_NODES; node = pending.pop()) {
    count += 1
    if ('children' in node) for (const child of node.children) pending.push(child)
  }
  return count
}

/**
 * Lets the parser give up. Some texts take it the square of their length: `*a_`, written 20,000 times, stopped the window for
 * 50 seconds. The parser has no such limit, but it asks at each step whether a construct is disabled.
 */
export const parserBudget: Extension = {
  document: {
    // Tried at the start of each line, and never there.
    null: {
      tokenize(_effects, _ok, nok) {
        limit(this.parser)
        return nok
      },
    },
  },
}

/** Of the text that is being parsed, which the parser gets piece by piece. */
let lettersToParse = 0
const limited = new WeakSet<ParseContext>()

function limit(parser: ParseContext): void {
  if (limited.has(parser)) return
  limited.add(parser)
  const end = performance.now() + BUDGET_MS + lettersToParse * MS_PER_LETTER
  let steps = 0
  const look = () => {
    steps += 1
    if (steps % STEPS_BETWEEN_LOOKS === 0 && performance.now() > end) throw new ParserBudgetError()
  }

  const { constructs } = parser
  const disabled = constructs.disable.null ?? []
  const includes = (name: string) => {
    look()
    return disabled.includes(name)
  }
  constructs.disable = { null: Object.assign([...disabled], { includes }) }

  // The pairs of marks are sought at the end, in one step that compares each with all others.
  const known = new Map<Construct, Construct>()
  const watch = (construct: Construct): Construct => {
    const { resolveAll } = construct
    if (!resolveAll) return construct
    const watched = known.get(construct) ?? { ...construct, resolveAll: withLooks(resolveAll, look) }
    known.set(construct, watched)
    return watched
  }
  constructs.text = Object.fromEntries(
    Object.entries(constructs.text).map(([code, listed]) => [code, [listed ?? []].flat().map(watch)]),
  )
  constructs.insideSpan = {
    null: [constructs.insideSpan.null ?? []].flat().map((each) => watch(each as Construct)),
  }
}

function withLooks(resolve: Resolver, look: () => void): Resolver {
  return (events, context) => {
    const watched = new Proxy(events, {
      get(target, key) {
        look()
        const value: unknown = Reflect.get(target, key)
        return typeof value === 'function' ? value.bind(target) : value
      },
    })
    const resolved = resolve(watched, context)
    return resolved === watched ? events : resolved
  }
}
