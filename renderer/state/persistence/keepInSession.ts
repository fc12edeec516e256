import type { StoreApi } from 'zustand'
import type * as z from 'zod'
import { typedStorage } from './typedStorage.ts'

/**
 * Keeps the store's fields that are in `schema` when this tab reloads. They are lost when the tab is closed.
 */
export const keepInSession = <State>(store: StoreApi<State>, key: string, schema: Schema<State>): void =>
  keepIn(() => sessionStorage, store, key, schema)

/**
 * Keeps these fields of the store, which contain unsaved input, when the tab reloads. On some devices,
 * `typedStorage` keeps them even when the app is closed.
 */
export const keepTyped = <State>(store: StoreApi<State>, key: string, schema: Schema<State>): void =>
  keepIn(typedStorage, store, key, schema)

type Schema<State> = z.ZodType<Partial<State>>

function keepIn<State>(
  storage: () => Storage,
  store: StoreApi<State>,
  key: string,
  schema: Schema<State>,
): void {
  let written: string | null = null
  try {
    // Earlier versions stored everything in `sessionStorage`. Fall back to it, because this may be the first
    // load after an update.
    written = storage().getItem(key) ?? sessionStorage.getItem(key)
    if (written) store.setState(schema.parse(JSON.parse(written)))
  } catch {
    // Storage is blocked, or its content is invalid: start with the defaults.
  }
  store.subscribe((state) => {
    try {
      const text = JSON.stringify(schema.parse(state))
      if (text !== written) storage().setItem(key, (written = text))
    } catch {
      // Storage is full or blocked, so the state will be lost when the page reloads.
    }
  })
}
