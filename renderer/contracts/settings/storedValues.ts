import { parseJson } from '../helpers/parseJson.ts'

/*
 * Small values that this browser stores for itself, each as readable text under its own key. None of these
 * functions throws: storage can be missing (in workers), blocked or full, and losing a panel's width must not
 * break the panel.
 */

export function readStoredText(key: string): string | null {
  try {
    return webStorage()?.getItem(key) ?? null
  } catch {
    return null
  }
}

export function writeStoredText(key: string, text: string): void {
  try {
    webStorage()?.setItem(key, text)
  } catch (error) {
    if (isStorageQuotaError(error) && reclaimStorageSpace(storedSize(key, text)) > 0) retryWrite(key, text)
  }
}

export function forgetStored(key: string): void {
  try {
    webStorage()?.removeItem(key)
  } catch {
    // If storage is blocked, nothing is stored.
  }
}

/** Returns the fallback if no number is stored. */
export function readStoredNumber(key: string, fallback: number): number {
  const text = readStoredText(key)?.trim()
  const value = text ? Number(text) : Number.NaN
  return Number.isFinite(value) ? value : fallback
}

export function writeStoredNumber(key: string, value: number): void {
  writeStoredText(key, String(value))
}

export function readStoredFlag(key: string, fallback: boolean): boolean {
  const text = readStoredText(key)
  return text === 'true' || (text === 'false' ? false : fallback)
}

export function writeStoredFlag(key: string, value: boolean): void {
  writeStoredText(key, String(value))
}

/** Undefined if nothing readable is stored. The caller must validate the result. */
export function readStoredJson(key: string): unknown {
  const text = readStoredText(key)
  return text === null ? undefined : parseJson(text)
}

export function writeStoredJson(key: string, value: unknown): void {
  writeStoredText(key, JSON.stringify(value))
}

/** Frees at least the requested number of bytes if possible, and returns how many were freed. */
export type StorageSpaceReclaimer = (bytes: number) => number

const reclaimers = new Set<StorageSpaceReclaimer>()

/**
 * Registers a cache in web storage. When a more important value no longer fits, `reclaim` is called to delete
 * a part of the cache.
 */
export function registerStorageSpaceReclaimer(reclaim: StorageSpaceReclaimer): () => void {
  reclaimers.add(reclaim)
  return () => void reclaimers.delete(reclaim)
}

export function reclaimStorageSpace(bytes: number): number {
  let freed = 0
  for (const reclaim of reclaimers) {
    if (freed >= bytes) break
    freed += reclaim(bytes - freed)
  }
  return freed
}

export function isStorageQuotaError(error: unknown): boolean {
  return (
    error instanceof DOMException &&
    (error.name === 'QuotaExceededError' || error.name === 'NS_ERROR_DOM_QUOTA_REACHED')
  )
}

/** Browsers count two bytes for each character of key and value. */
function storedSize(key: string, text: string): number {
  return 2 * (key.length + text.length)
}

function retryWrite(key: string, text: string): void {
  try {
    webStorage()?.setItem(key, text)
  } catch {
    // There isn't enough space, even after caches were deleted. So the value only exists in this window.
  }
}

/** Throws if the user blocks storage in the browser. */
function webStorage(): Storage | undefined {
  return globalThis.localStorage
}
