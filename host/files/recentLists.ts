import { resolve } from 'node:path'

/** How long a list is cached: roughly the time that it takes to type a name. */
const LASTS_MS = 5000

/** Cached results by folder, then by name. */
const lists = new Map<string, Map<string, Promise<unknown>>>()

/**
 * Returns a cached or pending result computed from a folder's files, or starts a new one. Listing a large
 * repository is expensive, so all callers share one run, which continues even if the first caller gives up.
 */
export function recentList<T>(folder: string, name: string, make: () => Promise<T>): Promise<T> {
  return (lists.get(resolve(folder))?.get(name) as Promise<T> | undefined) ?? newList(folder, name, make)
}

export function newList<T>(folder: string, name: string, make: () => Promise<T>): Promise<T> {
  const place = resolve(folder)
  const ofFolder = lists.get(place) ?? new Map<string, Promise<unknown>>()
  lists.set(place, ofFolder)
  const list = make()
  ofFolder.set(name, list)
  const forget = () => {
    if (ofFolder.get(name) === list) ofFolder.delete(name)
    if (ofFolder.size === 0 && lists.get(place) === ofFolder) lists.delete(place)
  }
  list.then(() => setTimeout(forget, LASTS_MS).unref(), forget)
  return list
}

/** Clears the cache of a folder after files were added or removed. */
export function forgetLists(folder: string): void {
  lists.delete(resolve(folder))
}
