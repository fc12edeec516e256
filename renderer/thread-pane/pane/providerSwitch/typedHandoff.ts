import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../../contracts/kit.ts'
import {
  PresentationModeSchema,
  ThreadConfigSchema,
} from '../../../contracts/records/threads/threadConfig.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/** By thread. */
export const typedHandoff = createTypedForm(
  'handoff',
  lazy(() =>
    z.object({
      /** Under which the prompt is kept with the drafts of threads, which look after its files. */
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
