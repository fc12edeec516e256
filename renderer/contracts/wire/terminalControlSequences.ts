/*
 * Splits terminal output into readable text and the signals hidden in it. One regular expression
 * finds each complete sequence, and its number decides which small reader turns the body into a
 * title, notification, mark or status. The chunk parser runs the same pass over the carry plus the
 * new chunk, then holds back an unfinished sequence at the end. Nothing is remembered between
 * calls, so the caller must keep one carry per stream and pass the chunks in order.
 */
import { isRecord } from '../helpers/isRecord.ts'
import { parseJson } from '../helpers/parseJson.ts'

export type ShellIntegrationMark = { code: 133 | 633 } & (
  | { kind: 'prompt-start' | 'prompt-end' | 'command-pre-exec' }
  | { kind: 'command-finished'; exitCode?: number }
  | { kind: 'command-line'; command: string; nonce?: string }
  | { kind: 'property'; key: string; value: string }
)
export type TerminalNotification = {
  code: 9 | 99 | 777
  title: string
  body: string
  payload?: Record<string, unknown>
}
export type TerminalTitleReport = { code: number; text: string }
/**
 * An empty `kind` or `app` is left out, so a field that is present has text.
 */
export type TerminalProgramStatus = {
  code: 7501
  state: (typeof PROGRAM_STATES)[number]
  kind?: string
  app?: string
}

export type TerminalControlSequences = {
  /** The text without the recognized sequences. */
  cleaned: string
  notifications: TerminalNotification[]
  titles: TerminalTitleReport[]
  marks: ShellIntegrationMark[]
  statuses: TerminalProgramStatus[]
}

const PROGRAM_STATES = ['idle', 'working', 'blocked', 'done', 'error', 'clear'] as const
/**
 * The form is captured up to the semicolon before the body. Since `777;notify` is one form, other
 * sequences with 777 don't match and stay in the text.
 */
const START = String.raw`\x1b\](0|1|2|9|99|133|633|7501|777;notify);`
const SEQUENCE = new RegExp(String.raw`${START}([^\x07\x1b]*)(?:\x07|\x1b\\)`, 'g')
/**
 * The optional escape at the end covers a two-character terminator that is split between chunks.
 * Without the `g` flag, `test` keeps no position from one call to the next.
 */
const UNFINISHED = new RegExp(String.raw`^${START}[^\x07\x1b]*\x1b?$`)
/**
 * Limits how much text an unterminated sequence can hold back. A longer carry is dropped at the
 * next call.
 */
const MAX_CARRY = 65_536

/**
 * Extracts the control sequences that programs send to their terminal: titles, notifications, prompt marks
 * and states.
 */
export function parseTerminalControlSequences(text: string): TerminalControlSequences {
  const found: Omit<TerminalControlSequences, 'cleaned'> = {
    notifications: [],
    titles: [],
    marks: [],
    statuses: [],
  }
  // Each list keeps the order of the text, but the order between different lists is lost. A
  // recognized sequence is removed even if its reader finds nothing usable in it.
  const cleaned = text.replace(SEQUENCE, (_whole, form: string, body: string) => {
    if (form === '9') found.notifications.push(notification(9, '', body))
    else if (form === '777;notify') found.notifications.push(notification(777, ...cutAt(body, ';')))
    else if (form === '99') found.notifications.push(...readDesktopNotification(body))
    else if (form === '133' || form === '633') found.marks.push(...readMark(form === '133' ? 133 : 633, body))
    else if (form === '7501') found.statuses.push(...readProgramStatus(body))
    else found.titles.push({ code: Number(form), text: body })
    return ''
  })
  return { ...found, cleaned }
}

/**
 * Extracts the control sequences from one chunk of a stream. Pass the returned `carry` with the next chunk.
 */
export function parseTerminalControlChunk(
  carry: string,
  chunk: string,
): TerminalControlSequences & { carry: string } {
  const parsed = parseTerminalControlSequences((carry.length > MAX_CARRY ? '' : carry) + chunk)
  // Complete sequences are gone by now, so only the last opening can still be waiting for its end.
  // For example, `a\x1b]0;ti` gives the text `a` and carries the rest. With the next chunk
  // `tle\x07b`, that becomes the title `title` and the text `b`.
  const start = parsed.cleaned.lastIndexOf('\x1b]')
  const tail = start < 0 ? '' : parsed.cleaned.slice(start)
  return UNFINISHED.test(tail)
    ? { ...parsed, cleaned: parsed.cleaned.slice(0, start), carry: tail }
    : { ...parsed, carry: '' }
}

/**
 * Cuts at the first separator only, so `a;b;c` becomes `a` and `b;c`. Without a separator, the
 * whole text comes first. The separator must be a single character.
 */
function cutAt(text: string, separator: string): [string, string] {
  const at = text.indexOf(separator)
  return at < 0 ? [text, ''] : [text.slice(0, at), text.slice(at + 1)]
}

function notification(code: TerminalNotification['code'], title: string, body: string): TerminalNotification {
  const payload = parseJson(body)
  return { code, title, body, ...(isRecord(payload) && { payload }) }
}

/**
 * Only parts that start with `p=` count, and the last one wins. A part without a colon keeps the
 * kind of the part before it: `p=title:Build;p=Done` gives the title `Done`.
 */
function readDesktopNotification(parameters: string): TerminalNotification[] {
  let [kind, text] = ['', '']
  for (const part of parameters.split(';').filter((each) => each.startsWith('p='))) {
    ;[kind, text] = part.includes(':') ? cutAt(part.slice(2), ':') : [kind, part.slice(2)]
  }
  if (text === '') return []
  return [kind === 'title' ? notification(99, text, '') : notification(99, '', text)]
}

function readMark(code: 133 | 633, body: string): ShellIntegrationMark[] {
  const [letter, rest] = cutAt(body, ';')
  if (letter === 'A') return [{ code, kind: 'prompt-start' }]
  if (letter === 'B') return [{ code, kind: 'prompt-end' }]
  if (letter === 'C') return [{ code, kind: 'command-pre-exec' }]
  if (letter === 'D') {
    // Checked against NaN rather than for truthiness, because exit code 0 must be kept. A bare `D`
    // has no exit code.
    const exitCode = Number.parseInt(rest, 10)
    return [{ code, kind: 'command-finished', ...(!Number.isNaN(exitCode) && { exitCode }) }]
  }
  if (code === 633 && letter === 'E') {
    // Cut before unescaping, so that a semicolon written as `\x3b` stays within the command.
    const [command, nonce] = cutAt(rest, ';')
    return [{ code, kind: 'command-line', command: unescapeValue(command), ...(nonce && { nonce }) }]
  }
  // The equals sign must come after at least one character, so a property without a key is
  // ignored.
  if (code !== 633 || letter !== 'P' || rest.indexOf('=') < 1) return []
  const [key, value] = cutAt(rest, '=')
  return [{ code, kind: 'property', key, value: unescapeValue(value) }]
}

/**
 * Decodes both escapes in a single pass. In two passes, an escaped backslash followed by `x3b`
 * would wrongly turn into a semicolon.
 */
function unescapeValue(text: string): string {
  return text.replace(/\\(?:\\|x([\da-fA-F]{2}))/g, (_whole, hex?: string) =>
    hex ? String.fromCharCode(Number.parseInt(hex, 16)) : '\\',
  )
}

function readProgramStatus(body: string): TerminalProgramStatus[] {
  const pairs = body.split(':').filter((part) => part.indexOf('=') > 0)
  // If a key occurs twice, the later value wins.
  const fields = new Map(pairs.map((part) => cutAt(part, '=')))
  const state = PROGRAM_STATES.find((each) => each === fields.get('state'))
  const [kind, app] = [fields.get('kind'), fields.get('app')]
  return state ? [{ code: 7501, state, ...(kind && { kind }), ...(app && { app }) }] : []
}
