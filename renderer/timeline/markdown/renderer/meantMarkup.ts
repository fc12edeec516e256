import { math } from 'micromark-extension-llm-math'
import type { Processor } from 'unified'
import {
  isDrawnTag,
  isEmphasis,
  isFormula,
  isMeantAddress,
  isMeantEscape,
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
        const after = characterOf(code)
        // The parser itself treats an underscore inside a word as text, so overrule it only for asterisks.
        const isAsterisk = marker === ASTERISK
        const left = isAsterisk || token._close ? closeOpenMarks(this, marker, token, after) : lengthOf(token)
        token._close = left < lengthOf(token)
        token._open = left > 0 && !/^\s?$/.test(after) && (isAsterisk || token._open!)
        if (token._open) openMarksOf(this).push({ token, marker, before, left })
        return ok(code)
      }
      return find(this).tokenize.call(this, effects, decide, nok)
    },
  }
}

/** Marks that may begin emphasis. `left` is how many characters of a mark haven't been closed. */
type OpenMark = { token: Token; marker: number; before: string; left: number }

const openMarks = new WeakMap<Context, OpenMark[]>()

function openMarksOf(context: Context): OpenMark[] {
  const known = openMarks.get(context) ?? []
  openMarks.set(context, known)
  return known
}

/**
 * Emphasis ends after a few words. Code may contain thousands of asterisks, and comparing each with all others
 * would take seconds.
 */
const MAX_COMPARED_MARKS = 30

/** Closes the marks before `end` that it forms emphasis with. Returns how many of its characters are left. */
function closeOpenMarks(context: Context, marker: number, end: Token, after: string): number {
  const open = openMarksOf(context)
  const first = Math.max(0, open.length - MAX_COMPARED_MARKS)
  let left = lengthOf(end)
  for (let index = open.length - 1; index >= first && left > 0; index--) {
    const mark = open[index]!
    const { token: start, before } = mark
    if (mark.marker !== marker || start.type !== 'attentionSequence') continue
    const content = context.sliceSerialize({ start: start.end, end: end.start })
    if (!isEmphasis({ before, content, after, isStrong: mark.left > 1 && left > 1 })) continue
    // The parser pairs a mark with the nearest open one, so the marks in between must not count as open.
    for (const { token } of open.splice(index + 1)) token._open = false
    const length = Math.min(mark.left, left)
    mark.left -= length
    left -= length
    if (mark.left === 0) open.pop()
  }
  return left
}

const lengthOf = ({ start, end }: Token) => end.offset - start.offset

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
