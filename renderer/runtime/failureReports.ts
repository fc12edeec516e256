import { isRecord } from '../contracts/helpers/isRecord.ts'
import { isSameData } from '../contracts/helpers/isSameData.ts'

/*
 * An error message becomes outdated once the same call succeeds. Errors don't contain the call that caused
 * them, so this module records it.
 */

type Call = { name: string; args: readonly unknown[] }
/** Returns the part of a call's arguments by which two calls of the same function are compared. */
type Identify = (args: readonly unknown[]) => unknown

/**
 * Names of arguments that are ignored when checking whether a call repeats a failed one. They can differ
 * between the attempts, because the user may edit a text, and its revision changes.
 */
const CHANGING =
  /^(content|text|prompt|segments|message|title|body|description|revision|requestId|baseModifiedAtMs|expected[A-Z]\w*)$/

/**
 * Returns the arguments by which a repeated call is recognized, without those that may differ between
 * attempts.
 */
const subjectsOf: Identify = (args) =>
  args.map((arg) =>
    isRecord(arg) ? Object.fromEntries(Object.entries(arg).filter(([name]) => !CHANGING.test(name))) : arg,
  )

const callsOfErrors = new WeakMap<object, Call>()
const reports = new Set<{ call: Call; names: readonly string[]; identify: Identify; withdraw: () => void }>()

export type ReportOptions = {
  /** Set this if comparing all arguments doesn't show whether a later call repeats the failed one. */
  identify?: Identify | undefined
  /** Names of other functions whose success also removes the error message. */
  settledBy?: readonly string[] | undefined
}

const declined = new WeakSet<object>()

/** Call when a call failed because the user declined it, so that no error is shown. */
export function noteDeclinedCall(error: unknown): void {
  if (typeof error === 'object' && error) declined.add(error)
}

export const wasDeclined = (error: unknown): boolean =>
  typeof error === 'object' && error !== null && declined.has(error)

export function noteFailedCall(error: unknown, call: Call): void {
  if (typeof error === 'object' && error) callsOfErrors.set(error, call)
}

/** Withdraws the error messages about earlier attempts of this call. */
export function withdrawReports(later: Call): void {
  for (const report of reports) {
    const { call, names, identify, withdraw } = report
    if (!names.includes(later.name)) continue
    if (!isSameData(identify(call.args), identify(later.args))) continue
    reports.delete(report)
    withdraw()
  }
}

/** How long an error about an unreachable host stays after the host is back, so that the user can read it. */
const READING_MS = 8000
const ofUnreachable = new Set<() => void>()

/**
 * Registers the function that withdraws a message about an unreachable host. It is called some time after a
 * host is back, so that the user can still read what wasn't done.
 */
export const withdrawOnceReached = (withdraw: () => void): void => void ofUnreachable.add(withdraw)

/**
 * Withdraws the error messages about unreachable hosts after a while. Call when a host can be reached again.
 */
export function noteHostsReached(): void {
  for (const withdraw of ofUnreachable) onceRead(withdraw)
  ofUnreachable.clear()
}

function onceRead(withdraw: () => void): void {
  if (globalThis.document?.visibilityState !== 'hidden') setTimeout(withdraw, READING_MS)
  else document.addEventListener('visibilitychange', () => onceRead(withdraw), { once: true })
}

/**
 * Withdraws an error message once the failed call succeeds. An earlier message about the same call is
 * withdrawn immediately.
 */
export function withdrawOnceItWorks(
  error: unknown,
  withdraw: () => void,
  { identify = subjectsOf, settledBy = [] }: ReportOptions = {},
): void {
  const call = typeof error === 'object' && error ? callsOfErrors.get(error) : undefined
  if (!call) return
  withdrawReports(call)
  reports.add({ call, names: [call.name, ...settledBy], identify, withdraw })
}
