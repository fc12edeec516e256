import * as z from 'zod'
import { lazy, text } from '../../contracts/kit.ts'
import { CrewSchema } from '../../contracts/records/threads/threadConfig.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

/** Keeps what the user has typed into the crew editor but not saved. Keyed by machine. */
export const typedCrew = createTypedForm(
  'crew',
  lazy(() => z.object({ opened: CrewSchema, draft: CrewSchema.extend({ name: text }) })),
)
