import * as z from 'zod'
import { lazy, text } from '../../contracts/kit.ts'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'

/** The host that this page uses, and whether that has been online since the page chose it. */
export const boundServerChoice: { connectionKey: string | undefined; hasBeenOnline: boolean } = {
  connectionKey: undefined,
  hasBeenOnline: false,
}

const STORAGE_KEY = 'quorvane.browser.bound-server'
const RecordSchema = lazy(() => z.tuple([z.literal(1), text, text, text]))

export interface BindingRecord {
  connectionKey: string
  desktopId: string
  endpoint: string
}

/** Returns the host that the page used before it was reloaded. */
export function readBindingRecord(): BindingRecord | undefined {
  const { data } = RecordSchema.safeParse(readStoredJson(STORAGE_KEY))
  if (!data) return undefined
  const [, connectionKey, desktopId, endpoint] = data
  return { connectionKey, desktopId, endpoint }
}

/** Forgets that the page used this host before a reload. Call when the host is removed. */
export function forgetBindingRecord(connectionKey: string): void {
  if (readBindingRecord()?.connectionKey === connectionKey) localStorage.removeItem(STORAGE_KEY)
}

export function writeBindingRecord({ connectionKey, desktopId, endpoint }: BindingRecord): void {
  const stored = readStoredJson(STORAGE_KEY)
  // Don't overwrite the record if a newer client has written it in another format.
  const isOurs = stored === undefined || (Array.isArray(stored) && stored[0] === 1)
  if (isOurs) writeStoredJson(STORAGE_KEY, [1, connectionKey, desktopId, endpoint])
}
