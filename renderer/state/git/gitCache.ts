import { webStorage } from '../persistence/webStorage.ts'
import * as z from 'zod'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import {
  type BranchList,
  BranchListSchema,
  type GitStatusEntry,
  GitStatusEntrySchema,
  type WorktreeInfo,
  WorktreeInfoListSchema,
} from '../../contracts/records/git/gitStatus.ts'
import { type PrSummary, PrSummarySchema } from '../../contracts/records/git/pullRequest.ts'
import { registerStorageSpaceReclaimer } from '../../contracts/settings/storedValues.ts'
import { listStorageKeys } from '../storageKeys.ts'

/*
 * Caches the last known git state, so that a window can show it right after a reload. Each map entry has its
 * own key in localStorage, so a changed status rewrites only one short text. Windows share these keys, and
 * the last write wins.
 */

export type WorktreeSourceInfo = { sourceBranch: string | null; commitsAhead: number; sourceAhead: number }

/**
 * Keyed by project id or by `worktreeKey`. `prData` is keyed as described in `prKeys.ts`, and null means that
 * the branch has no pull request.
 */
export type GitCacheState = {
  statuses: Record<string, GitStatusEntry>
  worktrees: Record<string, WorktreeInfo[]>
  branches: Record<string, BranchList>
  ghAvailable: Record<string, boolean>
  worktreeStatuses: Record<string, GitStatusEntry>
  prData: Record<string, PrSummary | null>
  worktreeSourceInfo: Record<string, WorktreeSourceInfo>
}
type Field = keyof GitCacheState

/** Schemas are created on use, because they are only needed to load the cache. */
const valueSchemas: Record<Field, () => z.ZodType> = {
  statuses: () => GitStatusEntrySchema,
  worktrees: () => WorktreeInfoListSchema,
  branches: () => BranchListSchema,
  ghAvailable: () => z.boolean(),
  worktreeStatuses: () => GitStatusEntrySchema,
  prData: () => PrSummarySchema.nullable(),
  worktreeSourceInfo: () =>
    z.object({ sourceBranch: z.string().nullable(), commitsAhead: z.number(), sourceAhead: z.number() }),
}
export const cachedGitFields = Object.keys(valueSchemas) as Field[]

const PREFIX = 'quorvane-git-cache-v3:'
const VERSION = 3
/**
 * The key for the time of the last write, if that write only removed entries. Otherwise the time isn't needed
 * here, because each written entry contains it.
 */
const INDEX_KEY = `${PREFIX}updated`
const LEGACY_KEY = 'quorvane-git-cache-v2'
const MAX_AGE_MS = 7 * 86_400_000

type Stored = { v?: unknown; ts?: unknown; value?: unknown }
type Entry = { field: Field; key: string; value: unknown; ts: number }

const entries = new Map<string, Entry>()
/** Keys written by a newer version of the client, which this version must not change. */
const futureKeys = new Set<string>()
let lastWritten: Partial<GitCacheState> = {}
let areWritesDisabled = false

/** Call once, when the store is created. Fields without entries are omitted. */
export function loadGitCache(): Partial<GitCacheState> {
  const storage = webStorage()
  if (!storage) return {}
  try {
    const indexTime = readEntries(storage)
    migrateLegacyGitCache(storage)
    const newest = Math.max(indexTime, ...[...entries.values()].map(({ ts }) => ts))
    if (Date.now() - newest > MAX_AGE_MS) {
      clearCache(storage)
      return {}
    }
    lastWritten = toState([...entries.values()])
  } catch {
    // Storage can't be read: start without a cache.
  }
  return lastWritten
}

function toState(loaded: readonly Entry[]): Partial<GitCacheState> {
  const maps = cachedGitFields.flatMap((field) => {
    const own = loaded.filter((entry) => entry.field === field).map(({ key, value }) => [key, value] as const)
    // Use `fromEntries`, because assigning a key named "__proto__" would change the object's prototype.
    return own.length > 0 ? [[field, Object.fromEntries(own)] as const] : []
  })
  return Object.fromEntries(maps)
}

/**
 * Loads all entries of the cache. Returns the time of the last write if that only removed entries, or 0 if
 * there is no such time.
 */
function readEntries(storage: Storage): number {
  let indexTime = 0
  for (const storageKey of listStorageKeys(storage, PREFIX)) {
    const text = storage.getItem(storageKey)
    const place = parseStorageKey(storageKey)
    if (!text || (!place && storageKey !== INDEX_KEY)) continue
    const stored = parseStored(text)
    if (typeof stored?.v === 'number' && stored.v > VERSION) {
      futureKeys.add(storageKey)
      continue
    }
    const ts = stored?.v === VERSION && Number.isFinite(stored.ts) ? (stored.ts as number) : undefined
    const value = place && valueSchemas[place.field]().safeParse(stored?.value)
    if (ts === undefined || value?.success === false) storage.removeItem(storageKey)
    else if (place && value) entries.set(storageKey, { ...place, value: value.data, ts })
    else indexTime = ts
  }
  return indexTime
}

/** Splits the former cache, a single text, into entries. If they can't be written, the text is restored. */
function migrateLegacyGitCache(storage: Storage): void {
  const text = storage.getItem(LEGACY_KEY)
  if (text === null) return
  const legacy = parseStored(text) as (Stored & Record<string, unknown>) | undefined
  if (legacy && legacy.v !== 2) return
  const ts = Number.isFinite(legacy?.ts) ? (legacy?.ts as number) : 0
  storage.removeItem(LEGACY_KEY)
  if (!legacy || Date.now() - ts > MAX_AGE_MS) return

  const moved = new Map<string, Entry>()
  for (const field of cachedGitFields) {
    const map = legacy[field]
    if (typeof map !== 'object' || map === null || Array.isArray(map)) continue
    for (const [key, stored] of Object.entries(map)) {
      const storageKey = toStorageKey(field, key)
      const value = valueSchemas[field]().safeParse(stored)
      if (value.success && !entries.has(storageKey) && !futureKeys.has(storageKey)) {
        moved.set(storageKey, { field, key, value: value.data, ts })
      }
    }
  }
  const written: string[] = []
  try {
    for (const [storageKey, entry] of moved) {
      writeEntry(storage, storageKey, entry)
      written.push(storageKey)
    }
  } catch {
    areWritesDisabled = true
    restoreLegacy(storage, text, written)
  }
  for (const [storageKey, entry] of moved) entries.set(storageKey, entry)
}

function restoreLegacy(storage: Storage, text: string, written: readonly string[]): void {
  try {
    for (const storageKey of written) storage.removeItem(storageKey)
    storage.setItem(LEGACY_KEY, text)
  } catch {
    // The cache is lost. A new one is filled after the next reload.
  }
}

function clearCache(storage: Storage): void {
  lastWritten = {}
  areWritesDisabled = false
  const legacy = parseStored(storage.getItem(LEGACY_KEY) ?? '')
  if (legacy?.v === undefined || legacy.v === 2) storage.removeItem(LEGACY_KEY)
  if (!futureKeys.has(INDEX_KEY)) storage.removeItem(INDEX_KEY)
  for (const storageKey of entries.keys()) storage.removeItem(storageKey)
  entries.clear()
}

/**
 * Writes the entries that changed since the last write. Unchanged ones are recognised by the identity of
 * their values.
 */
export function writeGitCache(state: GitCacheState): void {
  const storage = webStorage()
  if (!storage || areWritesDisabled) return
  const ts = Date.now()
  try {
    const changedFields = cachedGitFields.filter((field) => state[field] !== lastWritten[field])
    const changed = changedFields.flatMap((field) =>
      Object.entries(state[field])
        .filter(([key, value]) => !isLastWritten(field, key, value))
        .map(([key, value]): [string, Entry] => [toStorageKey(field, key), { field, key, value, ts }])
        .filter(([storageKey]) => !futureKeys.has(storageKey)),
    )
    for (const [storageKey, { field, key }] of entries) {
      if (Object.hasOwn(state[field], key)) continue
      storage.removeItem(storageKey)
      entries.delete(storageKey)
    }
    for (const [storageKey, entry] of changed) {
      writeEntry(storage, storageKey, entry)
      entries.set(storageKey, entry)
    }
    if (changed.length === 0 && changedFields.length > 0 && !futureKeys.has(INDEX_KEY)) {
      storage.setItem(INDEX_KEY, JSON.stringify({ v: VERSION, ts }))
    }
    lastWritten = Object.fromEntries(cachedGitFields.map((field) => [field, state[field]]))
  } catch {
    // Storage is full. The next write tries the same entries again.
  }
}

function isLastWritten(field: Field, key: string, value: unknown): boolean {
  const written = lastWritten[field]
  return written !== undefined && Object.hasOwn(written, key) && written[key] === value
}

registerStorageSpaceReclaimer((bytes) => {
  const storage = webStorage()
  let freed = 0
  const oldestFirst = [...entries].sort(([, a], [, b]) => a.ts - b.ts)
  try {
    for (const [storageKey] of oldestFirst) {
      if (!storage || freed >= bytes) break
      const text = storage.getItem(storageKey)
      storage.removeItem(storageKey)
      entries.delete(storageKey)
      if (text !== null) freed += 2 * (storageKey.length + text.length)
    }
  } catch {
    // Storage has failed. Return how much space was freed before that.
  }
  return freed
})

function writeEntry(storage: Storage, storageKey: string, { value, ts }: Entry): void {
  storage.setItem(storageKey, JSON.stringify({ v: VERSION, ts, value }))
}

function toStorageKey(field: Field, key: string): string {
  return `${PREFIX}${field}:${key}`
}

/**
 * Returns which entry of the cache a storage key belongs to. Undefined for the index key and for unknown
 * fields.
 */
function parseStorageKey(storageKey: string): { field: Field; key: string } | undefined {
  const end = storageKey.indexOf(':', PREFIX.length)
  const field = cachedGitFields.find((each) => each === storageKey.slice(PREFIX.length, end))
  return end === -1 || !field ? undefined : { field, key: storageKey.slice(end + 1) }
}

function parseStored(text: string): Stored | undefined {
  const stored = parseJson(text)
  return typeof stored === 'object' && stored !== null ? stored : undefined
}
