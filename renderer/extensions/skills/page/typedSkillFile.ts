import * as z from 'zod'
import { lazy, text } from '../../../contracts/kit.ts'
import { SkillEntrySchema } from '../../../contracts/records/extensions/skill.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

export const typedSkillFile = createTypedForm(
  'skill-file',
  lazy(() =>
    z.object({
      skill: SkillEntrySchema,
      /** The user, WSL distribution or project whose skills the page showed. */
      targetId: text,
      draft: text,
      /** When the edited file was last modified. Prevents replacing a file that has changed since. */
      modifiedAtMs: z.number(),
    }),
  ),
)
