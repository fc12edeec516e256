import * as z from 'zod'
import { flag, text } from '../kit.ts'
import { SelectionBindingSchema } from '../records/threads/threadConfig.ts'
import { setting } from './setting.ts'

/** The model that the user has chosen for a small task of an agent, such as writing commit messages. */
export const GeneratorSelectionSchema = z.strictObject({
  model: text,
  effort: text.optional(),
  fast: flag.optional(),
  thinking: flag.optional(),
  contextSize: text.optional(),
  selectionBinding: SelectionBindingSchema.optional(),
})
export type GeneratorSelection = z.infer<typeof GeneratorSelectionSchema>

/**
 * The small tasks for which the user can choose an agent, such as writing commit messages. The settings of
 * each start with its name: `commitGenProvider`, `commitGenModel` and so on. All except `experimentJudge`
 * have a separate variant for work inside WSL.
 */
export const GENERATORS = [
  'commitGen',
  'titleGen',
  'conflictResolver',
  'experimentJudge',
  'wslCommitGen',
  'wslTitleGen',
  'wslConflictResolver',
] as const
export type Generator = (typeof GENERATORS)[number]

/**
 * The settings for a small task that an agent does, such as writing commit messages. With "auto", the client
 * chooses the agent. An empty model or effort means that none was chosen.
 */
export function generatorSettings(anchor?: string) {
  const options = { ...(anchor && { anchor }), desktop: 'shared' as const }
  return {
    provider: setting(text, 'auto', options),
    model: setting(text, '', options),
    effort: setting(text, '', options),
    fast: setting(flag, false, options),
  }
}

export const generatorSelection = setting(GeneratorSelectionSchema.optional(), undefined, {
  desktop: 'shared',
})
