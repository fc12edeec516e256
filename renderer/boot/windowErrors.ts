import { t } from '../frame/text/t.ts'
import { toast } from '../frame/toast/toast.ts'
import { isMissingCode } from './staleBuild.ts'

const RESIZE_OBSERVER_NOISE = [
  'ResizeObserver loop completed with undelivered notifications.',
  'ResizeObserver loop limit exceeded',
]

/**
 * Whether the error can be ignored: it contains no details, or is only the browser's warning about a
 * `ResizeObserver`.
 */
export function isBenignError({ error, message, filename, lineno, colno }: ErrorEvent): boolean {
  const isOpaque = /^Script error\.?$/.test(message) && !error && !filename && lineno === 0 && colno === 0
  return (
    isOpaque ||
    RESIZE_OBSERVER_NOISE.some((noise) => (error as Error | null)?.message === noise || message === noise)
  )
}

/** Whether an error comes from code that somebody typed into the developer console. */
export function isConsoleError({ error, filename }: ErrorEvent): boolean {
  if ((filename && filename !== location.href) || !(error instanceof Error)) return false
  const calls = error.stack?.split('\n').slice(1) ?? []
  return calls.length > 0 && calls.every((call) => /^\s*at <anonymous>:\d+:\d+\s*$/.test(call))
}

/** Whether the browser has skipped a view transition, for example because a newer one replaced it. */
export function isAbortedViewTransition(reason: unknown): boolean {
  const { name, message } = (typeof reason === 'object' && reason !== null ? reason : {}) as Partial<Error>
  return (
    (name === 'AbortError' && message === 'Transition was skipped') ||
    (name === 'InvalidStateError' && message === 'Transition was aborted because of invalid state')
  )
}

const EXTENSION_CODE = /(?:^|[^a-z-])(?:chrome|moz|ms-browser|safari(?:-web)?)-extension:\/\//

/**
 * Whether the error comes from a browser extension. Extensions run in the page, and the page's window also
 * gets their errors.
 */
export function isFromExtension(thrown: unknown, filename = ''): boolean {
  if (EXTENSION_CODE.test(filename)) return true
  if (!(thrown instanceof Error)) return false
  // The first address in the stack is where the error was thrown. An extension that only calls our code
  // appears further down.
  const thrower = thrown.stack?.split('\n').find((call) => call.includes('://'))
  return thrower !== undefined && EXTENSION_CODE.test(thrower)
}

export function errorSource({ filename, lineno, colno }: ErrorEvent): string | undefined {
  if (!filename) return undefined
  if (lineno <= 0) return filename
  return colno > 0 ? `${filename}:${lineno}:${colno}` : `${filename}:${lineno}`
}

interface UncaughtFailure {
  kind: 'uncaught' | 'unhandled-rejection'
  thrown: unknown
  source?: string | undefined
}

/** Calls `onFailure` for every uncaught error and rejection that matters to the user. */
export function watchWindowErrors(onFailure: (failure: UncaughtFailure) => void): void {
  const handleError = (event: Event) => {
    if (!(event instanceof ErrorEvent)) return // A resource that did not load.
    if (isBenignError(event)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    } else if (!isConsoleError(event) && !isFromExtension(event.error, event.filename)) {
      onFailure({ kind: 'uncaught', thrown: event.error ?? event.message, source: errorSource(event) })
    }
  }
  window.addEventListener('error', handleError, true)
  window.addEventListener('unhandledrejection', (event) => {
    const isMissing = isMissingCode(event.reason)
    if (isMissing) toast.warning(t("The host can't be reached."))
    if (isMissing || isAbortedViewTransition(event.reason)) event.preventDefault()
    else if (!isFromExtension(event.reason)) onFailure({ kind: 'unhandled-rejection', thrown: event.reason })
  })
}
