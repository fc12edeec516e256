import { databaseResult } from '../../state/persistence/databaseResult.ts'
import { readStoredText, writeStoredText } from '../../contracts/settings/storedValues.ts'

const STORAGE_KEY = 'quorvane.browser.push-device-id.v1'
/** Where an earlier version of this app stored the browser's id. */
const LEGACY = { database: 'embervale-mobile', store: 'preferences', key: 'pushDeviceId' }

let reading: Promise<string> | undefined

/** Identifies this browser to its hosts. The id stays the same when the browser is paired again. */
export function getPushDeviceId(): Promise<string> {
  reading ??= readOrCreate().catch((error: unknown) => {
    reading = undefined
    throw error
  })
  return reading
}

async function readOrCreate(): Promise<string> {
  const stored = readStoredText(STORAGE_KEY)
  if (stored) return stored
  const id = (await readLegacyPushDeviceId()) ?? crypto.randomUUID()
  writeStoredText(STORAGE_KEY, id)
  return id
}

/** Checks first whether the database exists, because opening it would create it. */
async function readLegacyPushDeviceId(): Promise<string | undefined> {
  const databases = await globalThis.indexedDB?.databases?.().catch(() => [])
  if (!databases?.some(({ name }) => name === LEGACY.database)) return undefined
  const database = await databaseResult(indexedDB.open(LEGACY.database)).catch(() => undefined)
  try {
    if (!database?.objectStoreNames.contains(LEGACY.store)) return undefined
    const record = await databaseResult<{ value?: unknown } | undefined>(
      database.transaction(LEGACY.store).objectStore(LEGACY.store).get(LEGACY.key),
    )
    return typeof record?.value === 'string' && record.value ? record.value : undefined
  } finally {
    database?.close()
  }
}
