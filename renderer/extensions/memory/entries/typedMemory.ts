import * as z from 'zod'
import { flag, lazy, text } from '../../../contracts/kit.ts'
import { MemoryEntrySchema } from '../../../contracts/records/extensions/memory.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/**
 * A new memory has an id from the start. If the answer to a save is lost, saving again doesn't add it twice.
 */
export type NewMemory = { newId: string }

const FieldsSchema = lazy(() => z.object({ text, pinned: flag }))

export const typedMemory = createTypedForm(
  'memory',
  lazy(() =>
    z.object({
      of: z.union([z.object({ newId: text }), MemoryEntrySchema]),
      edit: z.object({ opened: FieldsSchema, draft: FieldsSchema }),
      place: text,
    }),
  ),
)

/** Returns the key under which unsaved input is stored. Each list of memories has its own. */
export const memoryFormPlace = (connectionKey: string | undefined, projectId: string | undefined) =>
  `${connectionKey ?? ''} ${projectId ?? ''}`
