/*
 * Decides whether an error event is sent, and reduces what is sent to parts that pass a check. A
 * known harmless error ends with null. Otherwise sanitiseEvent passes tags, contexts, breadcrumbs
 * and exceptions to their own helpers, and free text goes through redactDiagnosticText. The
 * helpers build new objects from what they admit, so a detail that they don't name is left out.
 * They signal a rejected part with undefined or an empty list, and sanitiseEvent finally deletes
 * the keys that are undefined.
 */
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { Breadcrumb, ErrorEvent, Exception, StackFrame } from '@sentry/browser'
import { CAUSE_TAG_NAMES, isCauseTag } from './causeTags.ts'
import { redactDiagnosticText } from './redactDiagnosticText.ts'

/**
 * Compared as a whole with ===, so the same browser error in other words is still reported.
 */
const CLIPBOARD_NOISE = "Failed to execute 'writeText' on 'Clipboard': Document is not focused."

/**
 * Filters an error before it is sent as a crash report. Returns null for known harmless errors, which aren't
 * sent. Removes private data from all others.
 */
export function filterCrashEvent(event: ErrorEvent): ErrorEvent | null {
  const exceptions = event.exception?.values ?? []
  // One matching exception drops the whole event, even when it has several. A missing file is
  // noise only if the event has the file editor's tag and the error was handled; an unhandled one
  // is reported.
  const isNoise = exceptions.some(
    ({ type, value, mechanism }) =>
      (type === 'NotAllowedError' && value === CLIPBOARD_NOISE) ||
      (event.tags?.['quorvane.feature_area'] === 'file-editor' &&
        mechanism?.handled === true &&
        /^File not found: .+$/.test(value ?? '')),
  )
  return isNoise ? null : sanitiseEvent(event)
}

/** Whether the value is a short lower-case identifier, which reveals nothing about a person or a project. */
const isToken = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 64 && /^[a-z][a-z0-9]*(?:[._-][a-z0-9]+)*$/.test(value)

function sanitiseEvent(event: ErrorEvent): ErrorEvent {
  // The undefined entries must come after the spread, because they override the copied fields. The
  // loop at the end then deletes these keys.
  const sanitised: ErrorEvent = {
    ...event,
    extra: undefined,
    modules: undefined,
    request: undefined,
    server_name: undefined,
    user: undefined,
    message: redactOptional(event.message),
    transaction: redactOptional(event.transaction),
    breadcrumbs: unlessEmpty(event.breadcrumbs?.flatMap(transitionBreadcrumb)),
    fingerprint: isFingerprint(event.fingerprint) ? event.fingerprint : undefined,
    tags: admittedTags(event.tags),
    contexts: admittedContexts(event.contexts) as ErrorEvent['contexts'],
  }
  if (Array.isArray(event.exception?.values)) {
    sanitised.exception = { ...event.exception, values: event.exception.values.map(sanitiseException) }
  }
  for (const key of Object.keys(sanitised) as (keyof ErrorEvent)[]) {
    if (sanitised[key] === undefined) delete sanitised[key]
  }
  return sanitised
}

const redactOptional = (text: string | undefined) =>
  typeof text === 'string' ? redactDiagnosticText(text) : undefined

/**
 * Object.keys also returns the indexes of an array, so this works for lists and records. It
 * ignores the values: { handled: false } counts as filled.
 */
const unlessEmpty = <T extends object>(values: T | undefined): T | undefined =>
  values && Object.keys(values).length > 0 ? values : undefined

/**
 * One unfit part rejects the whole list: ['git.push', 'Has Space'] gives no fingerprint, not a
 * shorter one.
 */
const isFingerprint = (parts: string[] | undefined) =>
  Array.isArray(parts) && parts.length >= 1 && parts.length <= 6 && parts.every(isToken)

const TRANSITION = 'quorvane.diagnostic.transition'

/**
 * Returns none or one breadcrumb, which flatMap joins into a list. All four fields must be tokens.
 * The result is built anew, so the message and other data are lost, and a level other than warning
 * or error becomes info.
 */
function transitionBreadcrumb({ category, type, level, data }: Breadcrumb): Breadcrumb[] {
  if (category !== TRANSITION || type !== 'info' || !data) return []
  const { domain, operation, state, transition } = data
  if (![domain, operation, state, transition].every(isToken)) return []
  const isGrave = level === 'warning' || level === 'error'
  return [{ category, type, level: isGrave ? level : 'info', data: { domain, operation, state, transition } }]
}

/**
 * The values of these tags must be tokens. "Push Now" as quorvane.operation is dropped, not
 * redacted.
 */
const TOKEN_TAGS = ['error_class', 'failure_domain', 'operation', 'operational'].map(
  (tag) => `quorvane.${tag}`,
)
const ADMITTED_TAGS = new Set([
  ...CAUSE_TAG_NAMES,
  ...TOKEN_TAGS,
  ...'app_version arch channel feature_area platform presentation process provider runtime_kind shell_version engine_version script_version'
    .split(' ')
    .map((tag) => `quorvane.${tag}`),
  'event.environment',
  'event.origin',
  'event.process',
])

/**
 * A tag must pass every condition that applies to its name: cause tags are checked by isCauseTag,
 * token tags by isToken, and the others only need text that isn't blank. Numbers and booleans are
 * dropped.
 */
function admittedTags(tags: ErrorEvent['tags']): Record<string, string> | undefined {
  const kept = Object.entries(tags ?? {}).flatMap(([name, value]) => {
    const isAdmitted =
      ADMITTED_TAGS.has(name) &&
      typeof value === 'string' &&
      value.trim() !== '' &&
      (!(CAUSE_TAG_NAMES as string[]).includes(name) || isCauseTag(name, value)) &&
      (!TOKEN_TAGS.includes(name) || isToken(value))
    return isAdmitted ? [[name, redactDiagnosticText(value)] as const] : []
  })
  return unlessEmpty(Object.fromEntries(kept))
}

const ADMITTED_CONTEXTS = 'app browser device gpu quorvane os runtime engine script'.split(' ')
/**
 * Matches anywhere in a key and in any case, so harmless keys can go too: "description" is dropped
 * because it contains "ip". Check new context keys against this list.
 */
const SENSITIVE_KEY =
  /api[-_]?key|account|authorization|branch|cmd|code|command|cookie|cwd|diff|email|env|file|home|ip|key|output|password|path|project|prompt|query|remote|repo|secret|terminal|token|url|user|worktree/i

/**
 * A context that has nothing left after sanitising is omitted, and without any context the result
 * is undefined.
 */
function admittedContexts(contexts: ErrorEvent['contexts']): Record<string, unknown> | undefined {
  const kept = ADMITTED_CONTEXTS.flatMap((name) => {
    const context: unknown = contexts?.[name]
    const sanitised = isRecord(context) ? unlessEmpty(sanitiseRecord(context)) : undefined
    return sanitised ? [[name, sanitised] as const] : []
  })
  return unlessEmpty(Object.fromEntries(kept))
}

/**
 * Calls sanitiseValue, which calls this again for nested records, so the key check applies at
 * every depth. For { project_path: '/x', depth: 2 }, { depth: 2 } remains.
 */
function sanitiseRecord(record: Record<string, unknown>): Record<string, unknown> {
  const kept = Object.entries(record)
    .filter(([key]) => !SENSITIVE_KEY.test(key))
    .map(([key, value]) => [key, sanitiseValue(value)] as const)
  return Object.fromEntries(kept.filter(([, value]) => value !== undefined))
}

/**
 * Null is a value to keep, while undefined means "drop this"; both the record and the array branch
 * filter it out.
 */
function sanitiseValue(value: unknown): unknown {
  if (typeof value === 'string') return redactDiagnosticText(value)
  if (typeof value === 'number' || typeof value === 'boolean' || value === null) return value
  if (Array.isArray(value)) return value.map(sanitiseValue).filter((item) => item !== undefined)
  return isRecord(value) ? sanitiseRecord(value) : undefined
}

/**
 * Starts from an empty exception, so the module and other fields don't get through. A type must
 * look like an identifier of at most 64 characters (1 + 63), or it is omitted.
 */
function sanitiseException({ type, value, mechanism, stacktrace }: Exception): Exception {
  const exception: Exception = {}
  if (typeof type === 'string' && /^[A-Za-z_$][\w$]{0,63}$/.test(type)) exception.type = type
  if (typeof value === 'string') exception.value = redactDiagnosticText(value)
  // Spreading false adds nothing, so each field appears only if its check passes.
  const reduced = unlessEmpty({
    ...(isToken(mechanism?.type) && { type: mechanism.type }),
    ...(typeof mechanism?.handled === 'boolean' && { handled: mechanism.handled }),
    ...(typeof mechanism?.synthetic === 'boolean' && { synthetic: mechanism.synthetic }),
  })
  if (reduced) exception.mechanism = reduced as Exception['mechanism']
  if (stacktrace?.frames) exception.stacktrace = { frames: stacktrace.frames.map(sanitiseFrame) }
  return exception
}

/**
 * The pattern for function names also admits forms such as "<anonymous>" and "Object.run [as go]",
 * up to 160 characters. Local variables and source lines are not copied.
 */
function sanitiseFrame(frame: StackFrame): StackFrame {
  const { function: name, filename, abs_path, lineno, colno, in_app } = frame
  return {
    ...(typeof name === 'string' && /^[A-Za-z_$<][\w$<>.[\] ]{0,159}$/.test(name) && { function: name }),
    ...(typeof filename === 'string' && { filename: sanitiseFileName(filename) }),
    ...(typeof abs_path === 'string' && { abs_path: sanitiseFileName(abs_path) }),
    ...(typeof lineno === 'number' && { lineno }),
    ...(typeof colno === 'number' && { colno }),
    ...(typeof in_app === 'boolean' && { in_app }),
  }
}

/** Keeps only the file's name of an absolute path, because the folders contain the user's name. */
function sanitiseFileName(name: string): string {
  if (!/^(?:file:\/\/)?\/|^[A-Za-z]:\\/.test(name)) return redactDiagnosticText(name)
  const base = redactDiagnosticText(name.split(/[/\\]/).at(-1) ?? '')
  // A path that ends with a separator has an empty last part, which leaves the marker alone.
  // "/home/ann/app/index.js" becomes "[app-file]/index.js".
  return base ? `[app-file]/${base}` : '[app-file]'
}
