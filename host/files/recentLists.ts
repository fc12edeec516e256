import { resolve } from 'node:path'

/** About as long as it takes to type a name. */
const LASTS_MS = 5000

/** By folder, then by what was made of its list of files. */
const lists = new Map<string, Map<string, Promise<unknown>>>()

/**
 * What was made of a folder's list of files a moment ago, or is being made. In a large repository that keeps the host busy, so
 * it serves all who ask, and goes on when the first of them no longer waits.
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

/** Files came or went there. */
export function forgetLists(folder: string): void {
  lists.delete(resolve(folder))
}
