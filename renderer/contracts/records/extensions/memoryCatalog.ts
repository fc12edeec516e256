import * as z from 'zod'
import { flag, lazy, text } from '../../kit.ts'

/** A paired host's answer to a memory command; the rest depends on the action. */
export const MemoryCatalogResultSchema = lazy(() => z.looseObject({ action: text }))
export type MemoryCatalogResult = z.infer<typeof MemoryCatalogResultSchema>

/** The host's own memory, in a form that only hosts read. `synced` is false when the host keeps it to itself. */
export const MemorySyncResultSchema = lazy(() =>
  z.looseObject({ synced: flag, state: z.unknown().optional() }),
)
export type MemorySyncResult = z.infer<typeof MemorySyncResultSchema>
