/*
 * Turns any thrown value into a few tags drawn from fixed lists and narrow number formats. It
 * walks from the error down its `cause` links and collects codes, statuses and signals, unless a
 * level already carries finished tags, which then replace the collected ones. The reason is
 * derived last, because it depends on all the other tags.
 */
import { CAUSE_CODES, type CauseTagName, type CauseTags, isCauseTag } from './causeTags.ts'

const DEEPEST_CAUSE = 5

const TYPE_BY_NAME: Record<string, string | undefined> = {
  TypeError: 'type-error',
  RangeError: 'range-error',
  ReferenceError: 'reference-error',
  SyntaxError: 'syntax-error',
  URIError: 'uri-error',
  EvalError: 'eval-error',
  AggregateError: 'aggregate-error',
  AbortError: 'abort-error',
  TimeoutError: 'timeout-error',
}

type Level = Record<string, unknown>

/**
 * Describes what kind of failure occurred, by tags that contain no personal data and nothing about a project.
 */
export function classifyErrorCause(thrown: unknown): CauseTags {
  const tags: CauseTags = { 'quorvane.cause_type': causeType(thrown) }
  const note = (name: CauseTagName, value: unknown) => {
    // The outermost admitted value wins. A value that isn't admitted doesn't take the place: an
    // unknown code on the error still lets "ECONNRESET" on its cause through.
    if (tags[name] === undefined && isCauseTag(name, value)) tags[name] = value
  }

  for (const level of causeChain(thrown)) {
    const classified = classifiedBefore(level)
    if (classified) return classified
    const type = causeType(level)
    // Here the innermost specific type wins, so a plain `Error` caused by an `AbortError` becomes
    // "abort-error".
    if (type !== 'error' && type !== 'non-error') tags['quorvane.cause_type'] = type
    note('quorvane.cause_code', level.code)
    note('quorvane.exit_code', wholeNumberText(exitCodeOf(level)))
    note('quorvane.http_status', wholeNumberText(level.statusCode ?? level.status))
    note('quorvane.signal', level.signal)
  }
  return { ...tags, 'quorvane.cause_reason': causeReason(tags) }
}

function* causeChain(thrown: unknown): Generator<Level> {
  const seen = new Set<unknown>()
  let level = thrown
  // `seen` ends circular chains and also counts the levels. A thrown string yields no level at
  // all, and stays "non-error" with the reason "unknown".
  while (typeof level === 'object' && level !== null && !seen.has(level) && seen.size < DEEPEST_CAUSE) {
    seen.add(level)
    yield level as Level
    level = (level as Level).cause
  }
}

/**
 * Returns the tags that the error already has. The host or the code that threw the error may have added them.
 */
function classifiedBefore({ diagnosticCause }: Level): CauseTags | undefined {
  if (typeof diagnosticCause !== 'object' || diagnosticCause === null) return undefined
  const known = Object.entries(diagnosticCause).filter(([name, value]) => isCauseTag(name, value))
  const tags: CauseTags = Object.fromEntries(known)
  // Tags without an admitted reason are ignored, and the error is classified as usual.
  return tags['quorvane.cause_reason'] ? tags : undefined
}

function causeType(value: unknown): string {
  if (value instanceof DOMException || value instanceof Error) return TYPE_BY_NAME[value.name] ?? 'error'
  return 'non-error'
}

/** Returns the exit code if a command has failed. Some of these errors have it as their `code`. */
const exitCodeOf = ({ exitCode, cmd, stderr, code }: Level) =>
  exitCode ?? (typeof cmd === 'string' || typeof stderr === 'string' ? code : undefined)

/**
 * A failed command's `code` may be text such as "ENOENT", which is no exit code and gives
 * `undefined` here.
 */
const wholeNumberText = (value: unknown) => (Number.isInteger(value) ? String(value) : undefined)

/**
 * The type outranks the code, and a telling code outranks the rest: "ECONNRESET" with status 502
 * is "network". A code that stands for "unknown" falls through to the status, signal and exit
 * code. Exit code "0" still counts, being a non-empty string.
 */
function causeReason(tags: CauseTags): string {
  let reason = CAUSE_CODES.get(tags['quorvane.cause_code'] ?? '')
  if (tags['quorvane.cause_type'] === 'abort-error') reason = 'cancelled'
  if (tags['quorvane.cause_type'] === 'timeout-error') reason = 'timeout'
  if (reason && reason !== 'unknown') return reason
  if (tags['quorvane.http_status']) return 'http'
  if (tags['quorvane.signal']) return 'signal'
  return tags['quorvane.exit_code'] ? 'subprocess-exit' : 'unknown'
}
