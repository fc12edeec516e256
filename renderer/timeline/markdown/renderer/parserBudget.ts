import type { Nodes, Root } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import type { Construct, Extension, ParseContext, Resolver } from 'micromark-util-types'

/**
 * How long parsing may take, in addition to the time for each letter. A block of a normal answer takes a few
 * milliseconds, and even a slow phone parses 100 letters per millisecond.
 */
const BUDGET_MS = 400
const MS_PER_LETTER = 0.01
const STEPS_BETWEEN_LOOKS = 64
/**
 * A text with more elements is shown as it was written. Rendering time grows with their number, and blocks
 * the window.
 */
const MAX_NODES = 12_000

/** Thrown if a text takes too long to parse. It should then be shown as it was written. */
export class ParserBudgetError extends Error {
  override name = 'ParserBudgetError'

  constructor() {
    super('This text takes too long to read as Markdown.')
  }
}

/**
 * Parses a text for callers that only need its structure. Throws if that takes too long, or the text is
 * nested too deeply.
 */
export const readMarkdown = (text: string): Root =>
  parseWithinBudget(text, () => fromMarkdown(text, { extensions: [parserBudget] }))

const MAX_REMEMBERED = 20
/**
 * The beginnings of texts that took too long to parse. A growing answer is rendered again with each word, but
 * must not be parsed again once it took too long.
 */
const refused = new Set<string>()

/**
 * Parses a text. Throws if parsing or rendering it would take too long. `parse` must use the extension
 * `parserBudget`, which enforces the time limit.
 */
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

/** Not recursive, because a text may be nested so deeply that the call stack would overflow. */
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
 * Makes the parser give up after a time limit. For some texts, the time grows with the square of their
 * length: `*a_`, written 20,000 times, blocked the window for 50 seconds. The parser has no such limit. But
 * at each step it checks whether a construct is disabled, and this check is replaced by one that also looks
 * at the time.
 */
export const parserBudget: Extension = {
  document: {
    // This syntax rule never matches. But the parser tries it at the start of each line, which lets us add
    // the time limit to the parser.
    null: {
      tokenize(_effects, _ok, nok) {
        limit(this.parser)
        return nok
      },
    },
  },
}

/**
 * The length of the text that is being parsed, which determines the time limit. The parser itself only gets
 * one piece at a time.
 */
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

  // The parser pairs marks, such as asterisks, at the end of a text, in a single step that compares each mark
  // with all others. So the time limit must also be checked within that step.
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
