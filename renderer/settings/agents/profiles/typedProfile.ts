import * as z from 'zod'
import { flag, lazy, text } from '../../../contracts/kit.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/** Unsaved input for a new profile, keyed by machine and agent. */
export const typedProfile = createTypedForm(
  'new-profile',
  lazy(() =>
    z.object({
      driver: text,
      name: text,
      field: text,
      // Missing for agents without support for local models.
      connection: z.enum(['default', 'ollama', 'server']).optional(),
      endpoint: text.optional(),
      model: text.optional(),
      length: z.object({ text, isBadInput: flag }).optional(),
    }),
  ),
)

export const profileFormPlace = (connectionKey: string | undefined, driver?: string) =>
  `${connectionKey ?? ''} ${driver ?? ''}`
