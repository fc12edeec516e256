import * as z from 'zod'
import { canonicalJson } from '../../contracts/helpers/canonicalJson.ts'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { lazy, text } from '../../contracts/kit.ts'
import { procedureDescriptor } from '../../contracts/procedures/catalogue.ts'
import { isRemoteRoutedProcedure, RemoteOwnerRouteTable } from '../../contracts/procedures/routes.ts'
import { PrDetailsSchema, PrFileSchema, PrSummarySchema } from '../../contracts/records/git/pullRequest.ts'
import { t } from '../../frame/text/t.ts'
import { isTransientHostError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { remoteServers } from '../servers/state.ts'
import { BrowserCache } from './BrowserCache.ts'
import { reviewOwner, type ReviewOwner } from './reviewOwner.ts'

/* Caches pull requests, so that the user can view them while their host is offline. */

const MAX_VALUE_SIZE = 8 * 1024 * 1024

const RecordSchema = lazy(() =>
  z.object({ id: text, version: z.literal(1), serialized: z.string().max(MAX_VALUE_SIZE) }),
)

const cache = new BrowserCache({
  database: 'quorvane-review-cache',
  version: 1,
  store: 'snapshots',
  keyPath: 'id',
  maxRecords: 60,
  maxCharacters: 16 * 1024 * 1024,
  // Returns undefined for records of a newer client, which must be kept.
  sizeOf: (record) => RecordSchema.safeParse(record).data?.serialized.length,
})

/** The cached data of a pull request. */
export const PrReviewSnapshotSchema = lazy(() =>
  z.object({
    pr: PrSummarySchema.optional(),
    details: PrDetailsSchema,
    files: z.array(PrFileSchema),
    diff: text,
  }),
)

export async function readReviewCache<Schema extends z.ZodType>(
  key: string,
  schema: Schema,
): Promise<z.output<Schema> | undefined> {
  const { data: record } = RecordSchema.safeParse(await cache.read(key))
  return record?.id === key ? schema.safeParse(parseJson(record.serialized)).data : undefined
}

export async function writeReviewCache(key: string, value: unknown): Promise<void> {
  const serialized = JSON.stringify(value) as string | undefined
  if (serialized === undefined || serialized.length > MAX_VALUE_SIZE) return
  await cache.write(key, (held) => {
    const isOurs = held === undefined || RecordSchema.safeParse(held).success
    return isOurs ? { id: key, version: 1, updatedAt: Date.now(), serialized } : undefined
  })
}

/** Deletes the cached pull requests of a host. Call when the host is removed. */
export function forgetReviews(ownerKey: string): Promise<void> {
  return cache.removeAll(canonicalJson([ownerKey]).slice(0, -1))
}

const CACHED_PROCEDURES: ReadonlySet<string> = new Set([
  'ghListPullRequests',
  'forgeListPullRequests',
  'forgeListPullRequestsInState',
  'ghListPrs',
  'forgeListPrs',
  'forgeGetPrReviewGuide',
  'forgeGetPrViewedFiles',
])

/**
 * Calls a procedure about pull requests on the page's host. If the host can't be reached, cached results are
 * returned instead.
 */
export async function callForgeProcedureCached(
  client: { callRemoteProcedure(name: string, payload: unknown): Promise<unknown> },
  name: string,
  payload: unknown,
  ownerKey: string | undefined,
): Promise<unknown> {
  if (!/^(?:forge|gh)/.test(name) || ownerKey === undefined) return client.callRemoteProcedure(name, payload)
  const owner = requireOwner(ownerKey)
  const schema =
    CACHED_PROCEDURES.has(name) && owner.canRead ? procedureDescriptor(name)?.resultSchema : undefined
  const key = canonicalJson([ownerKey, name, payload])
  const readCached = async () => {
    const cached = schema instanceof z.ZodType ? await readReviewCache(key, schema) : undefined
    return cached !== undefined && requireOwner(ownerKey).canRead ? cached : undefined
  }

  if (!owner.online) {
    const cached = await readCached()
    if (cached !== undefined) return cached
    throw new RemoteRequestError(t('The selected host is offline.'), 0, 'offline')
  }
  let result: unknown
  try {
    result = await client.callRemoteProcedure(name, payload)
  } catch (error) {
    const isRead = isRemoteRoutedProcedure(name) && RemoteOwnerRouteTable[name].scope === 'session:read'
    // `withClient` wraps a lost connection in an error with a message for the user, so check the cause as
    // well.
    const isAway =
      isTransientHostError(error) || (error instanceof Error && isTransientHostError(error.cause))
    const cached = isRead && isAway ? await readCached() : undefined
    if (cached !== undefined) return cached
    throw error
  }
  requireOwner(ownerKey)
  if (schema instanceof z.ZodType && schema.safeParse(result).success) {
    await writeReviewCache(key, result)
    requireOwner(ownerKey)
  }
  return result
}

/**
 * Returns the host that serves pull requests. Throws if the page has switched to another one, so that data of
 * the two hosts is never mixed.
 */
function requireOwner(ownerKey: string): ReviewOwner {
  const owner = reviewOwner(remoteServers.getState())
  if (owner?.key === ownerKey) return owner
  throw new RemoteRequestError('Review owner changed.', 499, 'cancelled')
}
