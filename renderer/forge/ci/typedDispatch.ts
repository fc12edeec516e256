import * as z from 'zod'
import { flag, lazy, text } from '../../contracts/kit.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

/** What a workflow is to be started with, by project. */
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
