import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../../contracts/kit.ts'
import {
  PresentationModeSchema,
  ThreadConfigSchema,
} from '../../../contracts/records/threads/threadConfig.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/** The unfinished forms for continuing a conversation with another agent, keyed by thread. */
export const typedHandoff = createTypedForm(
  'handoff',
  lazy(() =>
    z.object({
      /**
       * The prompt is stored under this id, in the same way as the draft of a thread, so that its files are
       * kept too.
       */
      draftId: nonEmpty,
      mode: z.enum(['switch', 'fork']),
      selection: z
        .object({
          agentKind: nonEmpty,
          config: ThreadConfigSchema.extend({ model: text }),
          presentationMode: PresentationModeSchema.optional(),
        })
        .optional(),
    }),
  ),
)
