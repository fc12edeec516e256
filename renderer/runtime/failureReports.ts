import { isRecord } from '../contracts/helpers/isRecord.ts'
import { isSameData } from '../contracts/helpers/isSameData.ts'

/* What the user reads about a failed call is out of date once the same call has worked. An error doesn't say what was
asked, so that is noted here. */

type Call = { name: string; args: readonly unknown[] }
/** What makes two calls of one function the same. */
type Identify = (args: readonly unknown[]) => unknown

/** What is written, and the state that it builds on: both may have changed when the user tries again. */
const CHANGING =
  /^(content|text|prompt|segments|message|title|body|description|revision|requestId|baseModifiedAtMs|expected[A-Z]\w*)$/

/** What calls are about. */
const subjectsOf: Identify = (args) =>
  args.map((arg) =>
    isRecord(arg) ? Object.fromEntries(Object.entries(arg).filter(([name]) => !CHANGING.test(name))) : arg,
  )

const callsOfErrors = new WeakMap<object, Call>()
const reports = new Set<{ call: Call; names: readonly string[]; identify: Identify; withdraw: () => void }>()

export type ReportOptions = {
  /** What makes a later call the same one, where its subjects don't. */
  identify?: Identify | undefined
  /** Other functions after which the report is out of date, too. */
  settledBy?: readonly string[] | undefined
}

const declined = new WeakSet<object>()

/** The call failed because the user, asked about it, said no: there is nothing to tell. */
export function noteDeclinedCall(error: unknown): void {
  if (typeof error === 'object' && error) declined.add(error)
}

export const wasDeclined = (error: unknown): boolean =>
  typeof error === 'object' && error !== null && declined.has(error)

export function noteFailedCall(error: unknown, call: Call): void {
  if (typeof error === 'object' && error) callsOfErrors.set(error, call)
}

/** Withdraws what is told of earlier tries. */
export function withdrawReports(later: Call): void {
  for (const report of reports) {
    const { call, names, identify, withdraw } = report
    if (!names.includes(later.name)) continue
    if (!isSameData(identify(call.args), identify(later.args))) continue
    reports.delete(report)
    withdraw()
  }
}

/** Long enough to read that something wasn't done, for whoever looks up when the host is back. */
const READING_MS = 8000
const ofUnreachable = new Set<() => void>()

/** For a report that says no more than that a host is out of reach: what it kept from being done stays to be read. */
export const withdrawOnceReached = (withdraw: () => void): void => void ofUnreachable.add(withdraw)

/** A host can be reached again. */
export function noteHostsReached(): void {
  for (const withdraw of ofUnreachable) onceRead(withdraw)
  ofUnreachable.clear()
}

function onceRead(withdraw: () => void): void {
  if (globalThis.document?.visibilityState !== 'hidden') setTimeout(withdraw, READING_MS)
  else document.addEventListener('visibilitychange', () => onceRead(withdraw), { once: true })
}

/** For a report that stays in sight. It also makes room for one about the same call's next failure. */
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
