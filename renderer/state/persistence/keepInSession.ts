import type { StoreApi } from 'zustand'
import type * as z from 'zod'
import { typedStorage } from './typedStorage.ts'

/** Keeps the schema's members of a store over a reload of this tab's page, and no longer. */
export const keepInSession = <State>(store: StoreApi<State>, key: string, schema: Schema<State>): void =>
  keepIn(() => sessionStorage, store, key, schema)

/** The same for what the user typed. */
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
    // On a phone's home screen it was once kept by the session, whose page goes on with a new build.
    written = storage().getItem(key) ?? sessionStorage.getItem(key)
    if (written) store.setState(schema.parse(JSON.parse(written)))
  } catch {
    // No storage, or not ours: the page begins anew.
  }
  store.subscribe((state) => {
    try {
      const text = JSON.stringify(schema.parse(state))
      if (text !== written) storage().setItem(key, (written = text))
    } catch {
      // All works the same, until a reload.
    }
  })
}
