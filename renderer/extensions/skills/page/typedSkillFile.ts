import * as z from 'zod'
import { lazy, text } from '../../../contracts/kit.ts'
import { SkillEntrySchema } from '../../../contracts/records/extensions/skill.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

export const typedSkillFile = createTypedForm(
  'skill-file',
  lazy(() =>
    z.object({
      skill: SkillEntrySchema,
      /** Whose skills the page showed. */
      targetId: text,
      draft: text,
      /** The file that was edited: another one's text isn't to be replaced by it. */
      modifiedAtMs: z.number(),
    }),
  ),
)
