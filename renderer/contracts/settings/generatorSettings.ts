import * as z from 'zod'
import { flag, text } from '../kit.ts'
import { SelectionBindingSchema } from '../records/threads/threadConfig.ts'
import { setting } from './setting.ts'

/**
 * The model for a task that the host starts itself, such as writing commit messages. Selected by the user in
 * the model picker.
 */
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
 * The agents that a host runs automatically, for short texts and decisions. The settings of each start with
 * its name: `commitGenProvider`, `commitGenModel` and so on. All except `experimentJudge` have a separate
 * variant for work inside WSL.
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
 * The settings for a task that the host automatically gives to an agent. With "auto", the host chooses the
 * agent. An empty model or effort means that none was chosen.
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
