import type { StoreApi } from 'zustand'
import type * as z from 'zod'

/**
 * Keeps the schema's members of a store over a reload of the page, which its shells outlive. They attach again when
 * their tabs are shown: the host starts nothing for an id that it knows.
 */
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
    // No storage, or not ours: the page begins without tabs.
  }
  store.subscribe((state) => {
    try {
      const text = JSON.stringify(schema.parse(state))
      if (text !== written) sessionStorage.setItem(key, (written = text))
    } catch {
      // The tabs work all the same, until a reload.
    }
  })
}
