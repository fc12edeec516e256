import * as z from 'zod'
import { flag, lazy, text } from '../../contracts/kit.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

/** The typed inputs for starting a workflow, stored by project. */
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
