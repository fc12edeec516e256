import type { StoreApi } from 'zustand'
import type * as z from 'zod'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { dropKeys } from '../app/recordKeys.ts'
import { listStorageKeys } from '../storageKeys.ts'
import { webStorage } from './webStorage.ts'

/**
 * Keeps the store's entries in this browser, also when the tab is closed, and shares them with its other
 * windows. Each entry has its own key, so that windows that change different entries don't overwrite each
 * other.
 */
export function keepShared<Value>(
  store: StoreApi<Record<string, Value>>,
  prefix: string,
  schema: z.ZodType<Value>,
): void {
  const storage = webStorage()
  if (!storage) return
  /** The stored text of each entry, as this window last read or wrote it. */
  const known = new Map<string, string>()

  function catchUp(): void {
    const names = listStorageKeys(storage!, prefix).map((key) => key.slice(prefix.length))
    const gone = [...known.keys()].filter((name) => !names.includes(name))
    for (const name of gone) known.delete(name)
    const changed = names.flatMap((name) => {
      const text = storage!.getItem(prefix + name)
      if (text === null || text === known.get(name)) return []
      known.set(name, text)
      const { data } = schema.safeParse(parseJson(text))
      return data === undefined ? [] : [[name, data] as const]
    })
    if (gone.length + changed.length === 0) return
    store.setState((entries) => ({ ...dropKeys(entries, gone), ...Object.fromEntries(changed) }), true)
  }

  function write(name: string, value: Value | undefined): void {
    const text = value === undefined ? undefined : JSON.stringify(schema.parse(value))
    if (text === known.get(name)) return
    try {
      if (text === undefined) storage!.removeItem(prefix + name)
      else storage!.setItem(prefix + name, text)
    } catch {
      return // Storage is full, so the entry will be lost when the page closes.
    }
    if (text === undefined) known.delete(name)
    else known.set(name, text)
  }

  catchUp()
  store.subscribe((entries, before) => {
    for (const name of new Set([...Object.keys(before), ...Object.keys(entries)]))
      if (entries[name] !== before[name]) write(name, entries[name])
  })
  globalThis.addEventListener?.('storage', ({ key }) => {
    if (key === null || key.startsWith(prefix)) catchUp()
  })
}
