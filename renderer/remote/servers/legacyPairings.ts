import { databaseResult } from '../../state/persistence/databaseResult.ts'
import { normalizeScopes } from '../../contracts/wire/scopes.ts'
import { RemoteTransportSchema } from './storedServers.ts'
import type { RemoteServer } from './types.ts'

/** The database in which the product stored its pairings under its former name. */
const DATABASE = 'embervale-remote-pairings'
const STORE = 'pairings'

/**
 * Reads the pairings from before the product was renamed, for the first start afterwards. Returns an empty
 * list if anything fails.
 */
export async function readLegacyPairings(): Promise<RemoteServer[]> {
  if (typeof indexedDB === 'undefined') return []
  let database: IDBDatabase | undefined
  try {
    const known = await indexedDB.databases?.()
    if (known && !known.some(({ name }) => name === DATABASE)) return []
    database = await openExisting()
    if (!database?.objectStoreNames.contains(STORE)) return []
    const request = database.transaction(STORE).objectStore(STORE).getAll()
    return (await databaseResult<unknown[]>(request)).flatMap(readPairing)
  } catch {
    return []
  } finally {
    database?.close()
  }
}

/**
 * Opens the database only if it exists. `indexedDB.open` would create a missing one, so abort that and delete
 * what is left of it.
 */
function openExisting(): Promise<IDBDatabase | undefined> {
  const request = indexedDB.open(DATABASE)
  let isNew = false
  request.onupgradeneeded = () => {
    isNew = true
    request.transaction?.abort()
  }
  return databaseResult(request).catch((error: unknown) => {
    if (!isNew) throw error
    indexedDB.deleteDatabase(DATABASE)
    return undefined
  })
}

function readPairing(stored: unknown): RemoteServer[] {
  if (typeof stored !== 'object' || stored === null) return []
  const { desktopId, label, endpoint, accessToken, scopes, appVersion, platform, transport } =
    stored as Record<string, unknown>
  if (!isText(desktopId) || !isText(label) || !isText(endpoint)) return []
  const { data: knownTransport } = RemoteTransportSchema.safeParse(transport)
  return [
    {
      desktopId,
      label,
      endpoint,
      accessToken: isText(accessToken) ? accessToken : '',
      scopes: normalizeScopes(scopes),
      ...(isText(appVersion) && { appVersion }),
      ...((platform === 'win32' || platform === 'darwin' || platform === 'linux') && { platform }),
      ...(knownTransport && { transport: knownTransport }),
    },
  ]
}

const isText = (value: unknown) => typeof value === 'string'
