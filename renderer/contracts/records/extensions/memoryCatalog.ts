import * as z from 'zod'
import { flag, lazy, text } from '../../kit.ts'

/** A paired host's answer to a memory command. The other members depend on the action. */
export const MemoryCatalogResultSchema = lazy(() => z.looseObject({ action: text }))
export type MemoryCatalogResult = z.infer<typeof MemoryCatalogResultSchema>

/**
 * Everything that a host's agents remember, in a form that only hosts interpret. `synced` is false if the
 * host doesn't share it.
 */
export const MemorySyncResultSchema = lazy(() =>
  z.looseObject({ synced: flag, state: z.unknown().optional() }),
)
export type MemorySyncResult = z.infer<typeof MemorySyncResultSchema>
