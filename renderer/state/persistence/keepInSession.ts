import type { StoreApi } from 'zustand'
import type * as z from 'zod'

/** Keeps the schema's members of a store over a reload of this tab's page, and no longer. */
export function keepInSession<State>(
  store: StoreApi<State>,
  key: string,
  schema: z.ZodType<Partial<State>>,
): void {
  let written: string | null = null
  try {
    written = sessionStorage.getItem(key)
    if (written) store.setState(schema.parse(JSON.parse(written)))
  } catch {
    // No storage, or not ours: the page begins anew.
  }
  store.subscribe((state) => {
    try {
      const text = JSON.stringify(schema.parse(state))
      if (text !== written) sessionStorage.setItem(key, (written = text))
    } catch {
      // All works the same, until a reload.
    }
  })
}
