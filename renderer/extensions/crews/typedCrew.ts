import * as z from 'zod'
import { lazy, text } from '../../contracts/kit.ts'
import { CrewSchema } from '../../contracts/records/threads/threadConfig.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

/** Unsaved input for a crew, by machine. The name may still be empty. */
export const typedCrew = createTypedForm(
  'crew',
  lazy(() => z.object({ opened: CrewSchema, draft: CrewSchema.extend({ name: text }) })),
)
