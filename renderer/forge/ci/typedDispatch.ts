import * as z from 'zod'
import { flag, lazy, text } from '../../contracts/kit.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

/** What the user has typed into the form that starts a CI workflow. Stored separately for each project. */
export const typedDispatch = createTypedForm(
  'dispatch',
  lazy(() =>
    z.object({
      workflowId: z.number(),
      ref: text,
      values: z.record(text, z.union([text, flag])),
    }),
  ),
)
