import * as z from 'zod'
import { lazy, text } from '../../../contracts/kit.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/** By host, agent and environment. Its key is never kept. */
export const typedModelProvider = createTypedForm(
  'model-provider',
  lazy(() =>
    z.object({
      /** The provider that is edited, or the editor's sign for a new one. */
      of: text,
      choice: text,
      protocol: text,
      texts: z.object({ id: text, name: text, baseURL: text, models: text }),
    }),
  ),
)
