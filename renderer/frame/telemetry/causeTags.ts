/** The error codes that crash reports may contain, each with the kind of failure that it stands for. */
export const CAUSE_CODES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    cancelled: 'ABORT_ERR ERR_CANCELED ERR_CANCELLED',
    timeout: 'ETIMEDOUT ESOCKETTIMEDOUT',
    network: 'ECONNRESET ECONNREFUSED ENOTFOUND EAI_AGAIN EPIPE ENETUNREACH EHOSTUNREACH',
    filesystem: 'ENOENT EACCES EPERM ENOSPC EROFS EIO',
    unknown: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER',
    integrity: 'ERR_UPDATER_INVALID_SIGNATURE ERR_CHECKSUM_MISMATCH',
    http: 'internal_error invalid_request invalid_json file_save_conflict',
  }).flatMap(([reason, codes]) => codes.split(' ').map((code) => [code, reason] as const)),
)

const oneOf = (values: string) => {
  const admitted = new Set(values.split(' '))
  return (value: string) => admitted.has(value)
}

/**
 * Converting to a number and back admits just the plain decimal spelling, so "01" and "1e3" fail.
 * The range covers both signed and unsigned 32-bit codes: -1 passes, and so does 3221225477.
 */
const isExitCode = (value: string) => {
  const code = Number(value)
  return String(code) === value && Number.isInteger(code) && code >= -(2 ** 31) && code < 2 ** 32
}

/**
 * Each tag name with the check that its value must pass. The type and the list of names below are
 * derived from these keys. A new reason in `CAUSE_CODES` must be added to `quorvane.cause_reason`,
 * too, or `isCauseTag` rejects it.
 */
const ADMITTED_VALUES = {
  'quorvane.cause_reason': oneOf(
    'unknown subprocess-exit signal cancelled timeout network filesystem integrity http',
  ),
  'quorvane.cause_code': (value: string) => CAUSE_CODES.has(value),
  'quorvane.cause_type': oneOf(
    'error type-error range-error reference-error syntax-error uri-error eval-error aggregate-error abort-error timeout-error non-error',
  ),
  'quorvane.signal': oneOf('SIGTERM SIGKILL SIGINT SIGABRT SIGSEGV SIGPIPE SIGHUP'),
  'quorvane.exit_code': isExitCode,
  'quorvane.http_status': (value: string) => /^[1-5]\d\d$/.test(value),
}

export type CauseTagName = keyof typeof ADMITTED_VALUES
export type CauseTags = Partial<Record<CauseTagName, string>>

export const CAUSE_TAG_NAMES = Object.keys(ADMITTED_VALUES) as CauseTagName[]

/**
 * The own-property check keeps inherited names such as "toString" from being called as checks.
 * Numbers fail, so callers must convert them to text first.
 */
export function isCauseTag(name: string, value: unknown): value is string {
  return (
    Object.hasOwn(ADMITTED_VALUES, name) &&
    typeof value === 'string' &&
    ADMITTED_VALUES[name as CauseTagName](value)
  )
}
