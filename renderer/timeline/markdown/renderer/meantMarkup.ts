import { math } from 'micromark-extension-llm-math'
import type { Processor } from 'unified'
import {
  closesEmphasis,
  crossesParenthesis,
  isDrawnTag,
  isFormula,
  isMeantAddress,
  isMeantEscape,
  opensEmphasis,
  type Written,
} from '../text/meantMarks.ts'

/*
 * Markdown was made for prose, but programmers' texts are full of its marks: `Array<string>`, `char **argv`,
 * `x*2*3`, `$HOME/bin`. Each construct below is the parser's own, but only applies if its marks are clearly
 * meant as markup.
 */

type Extension = ReturnType<typeof math>
type Construct = Exclude<NonNullable<NonNullable<Extension['text']>[number]>, unknown[]>
type Context = ThisParameterType<Construct['tokenize']>
type Code = Context['previous']
type Token = ReturnType<Parameters<Construct['tokenize']>[0]['exit']>
const [ASTERISK, UNDERSCORE, LESS_THAN, BACKSLASH] = [42, 95, 60, 92]

/**
 * Makes the parser treat marks as text unless they are clearly meant as markup. `tags` are the HTML tags that
 * are rendered. All others are text.
 */
export function takeOnlyMeantMarkup(this: Processor, { tags }: { tags: ReadonlySet<string> }) {
  const data = this.data() as { micromarkExtensions?: unknown[] }
  const isDrawn = (written: Written) => isDrawnTag(written, tags)
  const formulas = math({ singleDollarTextMath: true })
  const extension: Extension = {
    disable: { null: ['autolink', 'htmlText', 'htmlFlow', 'attention', 'characterEscape'] },
    text: {
      ...guardAll(formulas.text, isFormula),
      [LESS_THAN]: [
        guard(builtIn('text', LESS_THAN, 'autolink'), isMeantAddress),
        guard(builtIn('text', LESS_THAN, 'htmlText'), isDrawn),
      ],
      [ASTERISK]: emphasis(ASTERISK),
      [UNDERSCORE]: emphasis(UNDERSCORE),
    },
    flow: {
      ...guardAll(formulas.flow, isFormula),
      [LESS_THAN]: guard(builtIn('flow', LESS_THAN, 'htmlFlow'), isDrawn),
    },
  }
  const escape = guard(builtIn('text', BACKSLASH, 'characterEscape'), isMeantEscape)
  extension.text![BACKSLASH] = [extension.text![BACKSLASH] ?? [], escape].flat()
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), extension]
}

/** Finds one of the parser's built-in syntax rules in the context that the parser passes. */
type Lookup = (context: Context) => Construct

function builtIn(level: 'text' | 'flow', code: number, name: string): Lookup {
  return ({ parser }) =>
    [parser.constructs[level]![code]!].flat().find((construct) => construct.name === name)!
}

function guardAll(constructs: Extension['text'], isMeant: (written: Written) => boolean) {
  return Object.fromEntries(
    Object.entries(constructs ?? {}).map(([code, listed]) => [
      code,
      [listed!].flat().map((construct): Construct => ({
        ...construct,
        ...guard(() => construct, isMeant),
      })),
    ]),
  )
}

function guard(find: Lookup, isMeant: (written: Written) => boolean): Construct {
  return {
    name: 'meantMarkup',
    resolveTo: (events, context) => find(context).resolveTo?.(events, context) ?? events,
    tokenize(effects, ok, nok) {
      const construct = find(this)
      if (construct.previous?.call(this, this.previous) === false) return nok
      const before = characterOf(this.previous)
      const run = wordBefore(this)
      const start = this.now()
      const accept: typeof ok = (code) => {
        const text = this.sliceSerialize({ start, end: this.now() })
        // Whether the parser has only read the mark at the start of `text`, and not all of it. It does so to
        // find out if a line ends the paragraph before it.
        const isBeginning = this.interrupt === true
        return isMeant({ text, run, before, after: characterOf(code), isBeginning }) ? ok(code) : nok(code)
      }
      let mark = ''
      const refuse: typeof nok = (code) => {
        if (code === null) unclosedMarksOf(this).add(mark)
        return nok(code)
      }
      const begin = construct.tokenize.call(this, effects, accept, refuse)
      return (first) => {
        const next = begin(first)
        return (second) => {
          mark = `${first} ${/[!?$]/.test(characterOf(second)) ? second : ''}`
          return unclosedMarksOf(this).has(mark) || !next ? nok(second) : next(second)
        }
      }
    },
  }
}

const unclosedMarks = new WeakMap<Context, Set<string>>()

/**
 * Returns the marks for which there is no closing mark in the rest of the paragraph. They aren't searched for
 * again, because with thousands of such marks that would take minutes.
 */
function unclosedMarksOf(context: Context): Set<string> {
  const known = unclosedMarks.get(context) ?? new Set()
  unclosedMarks.set(context, known)
  return known
}

function emphasis(marker: number): Construct {
  const find = builtIn('text', marker, 'attention')
  return {
    name: 'meantEmphasis',
    resolveAll: (events, context) => find(context).resolveAll!(events, context),
    tokenize(effects, ok, nok) {
      const before = characterOf(this.previous)
      const decide: typeof ok = (code) => {
        const token = lastToken(this)
        const length = token.end.offset - token.start.offset
        const sides = { before, after: characterOf(code), isStrong: length > 1 }
        // The parser itself treats an underscore inside a word as text, so overrule it only for asterisks.
        const isAsterisk = marker === ASTERISK
        token._open = (isAsterisk || token._open!) && opensEmphasis(sides)
        token._close = (isAsterisk || token._close!) && closesEmphasis(sides) && !crossesOne(this, token)
        if (before === '(') afterParenthesis.add(token)
        return ok(code)
      }
      return find(this).tokenize.call(this, effects, decide, nok)
    },
  }
}

/** Marks directly after an opening parenthesis, as in `(*bind)`. */
const afterParenthesis = new WeakSet<Token>()

function crossesOne(context: Context, end: Token): boolean {
  const opening = context.events.findLast(([kind, token]) => kind === 'exit' && token !== end && token._open)
  if (!opening) return false
  const content = context.sliceSerialize({ start: opening[1].end, end: end.start })
  return crossesParenthesis(afterParenthesis.has(opening[1]) ? '(' : '', content)
}

const lastToken = ({ events }: Context): Token => events.at(-1)![1]

/** Returns the character for one of the parser's codes. Those of line breaks and tabs are negative. */
const characterOf = (code: Code): string => (code === null ? '' : code < 0 ? ' ' : String.fromCharCode(code))

const WORD_PARTS = /^(?:data|escapeMarker|characterEscape(?:Value)?)$/
const MAX_WORD_PARTS = 16

/** Returns the word before the current position, which the parser may have read in several steps. */
function wordBefore(context: Context): string {
  const { events } = context
  const end = context.now()
  const farthest = Math.max(0, events.length - MAX_WORD_PARTS)
  let start = end
  for (let index = events.length - 1; index >= farthest; index--) {
    const [, token] = events[index]!
    if (!WORD_PARTS.test(token.type)) break
    start = token.start
  }
  return /\S*$/.exec(context.sliceSerialize({ start, end }))![0]
}
