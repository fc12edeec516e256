import { callHost } from '../../runtime/bridge.ts'
import { reportPersistenceFailure } from './reportPersistenceFailure.ts'
import { parseJsonText, stringifyRecord } from './jsonText.ts'

/* The records that a desktop window keeps in its host's database, as JSON texts keyed by name. */

/** The text last sent to the host for each record. Shared by all stores of the window. */
const lastWrittenTexts = new Map<string, string>()

/** Rejects if the host can't be reached. Returns undefined for an absent, empty or unreadable record. */
export async function readHostRecord(name: string): Promise<unknown> {
  const text = await callHost('dbGetState', name)
  return text ? parseJsonText(text) : undefined
}

/**
 * Reads a record from the host. If there is none, migrates the one stored under the product's former name.
 */
export async function readHostRecordWithLegacy(name: string): Promise<unknown> {
  const text = (await callHost('dbGetState', name)) || (await moveLegacyRecord(name))
  return text ? parseJsonText(text) : undefined
}

/** Sends the record unless the host already has the same text. Reports a failure, then rejects with it. */
export async function writeHostRecord(name: string, value: unknown): Promise<void> {
  try {
    const text = await stringifyRecord(value)
    if (lastWrittenTexts.get(name) === text) return
    lastWrittenTexts.set(name, text)
    await callHost('dbSetState', name, text)
  } catch (error) {
    // It is unknown what the host has stored now, so the next write must not be skipped as a duplicate.
    lastWrittenTexts.delete(name)
    reportPersistenceFailure(error)
    throw error
  }
}

export async function removeHostRecord(name: string): Promise<void> {
  lastWrittenTexts.delete(name)
  try {
    await callHost('dbSetState', name, '')
  } catch (error) {
    reportPersistenceFailure(error)
    throw error
  }
}

async function moveLegacyRecord(name: string): Promise<string | undefined> {
  if (!name.startsWith('quorvane')) return undefined
  const text = await callHost('dbGetState', name.replace('quorvane', 'embervale'))
  if (text) callHost('dbSetState', name, text).catch(reportPersistenceFailure)
  return text || undefined
}
