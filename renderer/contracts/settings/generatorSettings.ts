import * as z from 'zod'
import { flag, text } from '../kit.ts'
import { SelectionBindingSchema } from '../records/threads/threadConfig.ts'
import { setting } from './setting.ts'

/** A generator's model as the model picker chose it. */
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
 * The agents that a host runs on its own for small texts and decisions. Each has the same keys behind its name:
 * `commitGenProvider`, `commitGenModel` and so on. The judge of experiments has no twin for work inside WSL.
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

/** The rows of one generator. "auto" lets the host choose the agent; an empty model or effort means none chosen. */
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
