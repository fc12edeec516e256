import * as z from 'zod'
import { lazy, text } from '../../../contracts/kit.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/**
 * Unsaved input for a model provider, keyed by host, agent and environment. Never contains the provider's
 * key.
 */
export const typedModelProvider = createTypedForm(
  'model-provider',
  lazy(() =>
    z.object({
      /** The id of the edited provider, or the editor's marker for a new one. */
      of: text,
      choice: text,
      protocol: text,
      texts: z.object({ id: text, name: text, baseURL: text, models: text }),
    }),
  ),
)
