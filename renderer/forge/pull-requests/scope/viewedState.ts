import * as z from 'zod'
import { readStoredJson, writeStoredJson } from '../../../contracts/settings/storedValues.ts'

export type PrViewedState = 'unread' | 'viewed' | 'changed'

/**
 * The files that the user has marked as viewed. Maps each path to a fingerprint of the file's changes at that
 * time.
 */
export type ViewedMarks = Readonly<Record<string, string>>

/** Reads own properties only, because a file may be called `constructor`. */
export const markOf = (marks: ViewedMarks, path: string): string | undefined =>
  Object.hasOwn(marks, path) ? marks[path] : undefined

/**
 * Compares a file's fingerprint from when it was marked as viewed with its current one. If one of them was
 * computed before the diff was loaded, only the numbers of changed lines can be compared.
 */
export function compareFingerprints(marked: string | undefined, current: string): PrViewedState {
  if (!marked) return 'unread'
  if (marked === current) return 'viewed'
  const isVague =
    current.startsWith('pending:') || (marked.startsWith('pending:') && current.startsWith('ready:'))
  const countsOf = (fingerprint: string) => fingerprint.split(':').slice(1, 3).join(':')
  return isVague && countsOf(marked) === countsOf(current) ? 'viewed' : 'changed'
}

/** Converts the forge's state of a file, which says whether the user has viewed it. */
export const forgeViewedState = (state: string | undefined): PrViewedState =>
  state === 'VIEWED' ? 'viewed' : state === 'DISMISSED' ? 'changed' : 'unread'

/* Stores viewed files in this browser, for pull requests whose forge and host can't store them. */

const STORAGE_KEY = 'quorvane.pr-viewed-files.v2'
const MAX_SCOPES = 200

export type DeviceMarks = ReadonlyMap<string, ViewedMarks>

const StoredSchema = z.record(z.string(), z.record(z.string(), z.string()))

export function readDeviceMarks(): DeviceMarks {
  const { data } = StoredSchema.safeParse(readStoredJson(STORAGE_KEY))
  return new Map(Object.entries(data ?? {}))
}

/**
 * Returns a copy of all marks in which those of one pull request are replaced. If there are too many pull
 * requests, drops those that were changed longest ago.
 */
export function withDeviceMarks(all: DeviceMarks, scopeKey: string, marks: ViewedMarks): DeviceMarks {
  const next = new Map(all)
  next.delete(scopeKey)
  if (Object.keys(marks).length > 0) next.set(scopeKey, marks)
  return new Map([...next].slice(-MAX_SCOPES))
}

export const writeDeviceMarks = (all: DeviceMarks): void =>
  writeStoredJson(STORAGE_KEY, Object.fromEntries(all))

export type FileFingerprint = { path: string; fingerprint: string }

/**
 * Files that were marked as viewed before the diff was loaded have inexact fingerprints. Replaces these with
 * exact ones.
 */
export function absorbFingerprints(marks: ViewedMarks, current: readonly FileFingerprint[]): ViewedMarks {
  const exact = current.filter(({ path, fingerprint }) => {
    const marked = markOf(marks, path)
    return (
      marked?.startsWith('pending:') &&
      fingerprint.startsWith('ready:') &&
      compareFingerprints(marked, fingerprint) === 'viewed'
    )
  })
  if (exact.length === 0) return marks
  return { ...marks, ...Object.fromEntries(exact.map(({ path, fingerprint }) => [path, fingerprint])) }
}
