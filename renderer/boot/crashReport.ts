/**
 * Turns a thrown value into a report, and the report into plain text to copy. buildCrashReport
 * collects the page address, the host's facts and a description of the value. It runs messages,
 * stacks and the source through withoutSecrets, so the report object already holds the redacted
 * text. formatCrashReport only lays out the fields and redacts nothing itself. Optional fields
 * with no value are left out, and their lines with them.
 */
export type CrashKind = 'bootstrap' | 'render' | 'unhandled-rejection' | 'uncaught'

export interface CrashReport {
  kind: CrashKind
  timestamp: string
  message: string
  url: string
  userAgent: string
  appVersion?: string
  shellVersion?: string
  platform?: string
  isDev?: boolean
  errorName?: string
  stack?: string
  componentStack?: string
  /** Where an uncaught error was raised. */
  source?: string
}

interface CrashOrigin {
  componentStack?: string | null | undefined
  source?: string | undefined
}

export function buildCrashReport(
  kind: CrashKind,
  thrown: unknown,
  { componentStack, source }: CrashOrigin = {},
): CrashReport {
  // Spreading undefined or an empty string adds no property, so a componentStack of only
  // whitespace leaves the field out instead of printing an empty block.
  return {
    kind,
    timestamp: new Date().toISOString(),
    ...describeThrown(thrown),
    url: pageAddress(),
    userAgent: globalThis.navigator?.userAgent ?? '',
    ...hostFacts(),
    ...(componentStack?.trim() && { componentStack: withoutSecrets(componentStack.trim()) }),
    ...(source && { source: withoutSecrets(source) }),
  }
}

/** The report as text to copy. */
export function formatCrashReport(report: CrashReport): string {
  // An empty array spreads to nothing, so an undefined value takes its label along. An empty
  // string still prints, as the URL does when there is no location.
  const line = (label: string, value: string | undefined) =>
    value === undefined ? [] : [`${label}: ${value}`]
  const block = (label: string, value: string | undefined) =>
    value === undefined ? [] : ['', `${label}:`, value]
  return [
    'Quorvane renderer crash',
    ...line('Kind', report.kind),
    ...line('Time', report.timestamp),
    ...line('URL', report.url),
    ...line('App version', report.appVersion),
    ...line('Shell version', report.shellVersion),
    ...line('Platform', report.platform),
    ...line('Dev build', report.isDev === undefined ? undefined : report.isDev ? 'yes' : 'no'),
    ...line('User agent', report.userAgent),
    ...line('Error', report.errorName),
    ...line('Message', report.message),
    ...line('Source', report.source),
    ...block('Stack', report.stack),
    ...block('Component stack', report.componentStack),
  ].join('\n')
}

/**
 * The page's address without query and fragment. Until pairing has succeeded, the fragment contains the
 * credential.
 */
const pageAddress = () => (typeof location === 'undefined' ? '' : `${location.origin}${location.pathname}`)

function hostFacts(): Partial<CrashReport> {
  const host = globalThis.quorvaneHost ?? globalThis.quorvane
  if (!host) return {}
  const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined)
  const facts = {
    appVersion: text(host.appVersion),
    shellVersion: text(host.shellVersion),
    platform: text(host.platform),
    isDev: typeof host.isDev === 'boolean' ? host.isDev : undefined,
  }
  // Compares with undefined instead of testing truthiness, so an isDev of false is kept.
  return Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined))
}

function describeThrown(thrown: unknown): Pick<CrashReport, 'message' | 'errorName' | 'stack'> {
  if (!(thrown instanceof Error)) return { message: withoutSecrets(valueText(thrown)) }
  const { name, message, stack } = thrown
  // An error without a message falls back to its string form: new TypeError() gives "TypeError".
  return {
    message: withoutSecrets(message || String(thrown)),
    ...(name && { errorName: name }),
    ...(stack && { stack: withoutSecrets(stack) }),
  }
}

function valueText(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value)
  try {
    return JSON.stringify(value, null, 2) ?? Object.prototype.toString.call(value)
  } catch {
    return Object.prototype.toString.call(value) // JSON can't represent circular values.
  }
}

/** Removes URL queries and credentials, because people paste reports into public places. */
function withoutSecrets(text: string): string {
  // The URL pattern stops before a trailing line and column, so an address ending in a.js?v=1:12:5
  // then ends in a.js:12:5 and stack frames stay usable. The last pattern skips values that start
  // with Bearer, because the step before has replaced those tokens. Without that, the header would
  // lose its scheme.
  return text
    .replace(/\b((?:https?|wss?):\/\/[^\s?#)'"<>]*)[?#][^\s)'"<>]*?(?=(?::\d+){0,2}(?:[\s)'"<>]|$))/gi, '$1')
    .replace(/\bBearer\s+[\w.~+/=-]+/gi, 'Bearer [redacted]')
    .replace(
      /\b(\w*(?:token|secret|password|authorization|credential|api[-_ ]?key))(["']?\s*[:=]\s*["']?)(?!Bearer )[^\s&"',)]+/gi,
      '$1$2[redacted]',
    )
}
