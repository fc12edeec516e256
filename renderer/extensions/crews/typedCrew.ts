import * as z from 'zod'
import { lazy, text } from '../../contracts/kit.ts'
import { CrewSchema } from '../../contracts/records/threads/threadConfig.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

/** Its name may be empty while it is typed. By machine. */
export const typedCrew = createTypedForm(
  'crew',
  lazy(() => z.object({ opened: CrewSchema, draft: CrewSchema.extend({ name: text }) })),
)
