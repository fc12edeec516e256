import type { ModelFamily } from '../contracts/records/agents/capabilities.ts'
import type { SelectionBinding } from '../contracts/records/threads/threadConfig.ts'
import { type GeneratorSelection, GeneratorSelectionSchema } from '../contracts/settings/generatorSettings.ts'
import {
  applySelectionBindingEdit,
  type SelectionBindingAxis,
  type SelectionBindingEdit,
} from './threadConfig/selectionBinding.ts'
import type { ModelConfig } from './modelPickerChange.ts'
import type { UtilityTaskChoice } from './utilityTask.ts'

/*
 * Reads and changes the model for a utility task, a small job such as writing a title. If the model belongs
 * to a family, also stores which of the selected settings have no effect for it.
 */

export const UTILITY_TASK_PRESENTATION_MODE = 'terminal'

export type UtilityTaskSelectionEdit =
  | { kind: 'model'; relation?: ModelFamily | undefined; patch?: ModelConfig }
  | { kind: 'carrier'; axes: readonly SelectionBindingAxis[]; patch?: ModelConfig }
  | { kind: 'family-noop' | 'presentation' | 'reset' }

/**
 * Returns the stored selection. Older versions stored only model, effort and fast mode as separate values.
 */
export function readUtilityTaskSelection(
  stored: unknown,
  { model, effort, fast }: UtilityTaskChoice,
): GeneratorSelection {
  return GeneratorSelectionSchema.safeParse(stored).data ?? { model, effort, fast }
}

type Change = {
  previous: GeneratorSelection
  next: GeneratorSelection
  owner: SelectionBinding['owner']
  isSameProvider: boolean
  /** Whether to store which settings have no effect for the new model, if it belongs to a model family. */
  mayMint: boolean
  edit: UtilityTaskSelectionEdit
}

export function bindUtilityTaskSelectionEdit(change: Change): GeneratorSelection {
  const { previous, next, owner } = change
  return applySelectionBindingEdit({ previous, next, owner, event: bindingEventOf(change) })
}

function bindingEventOf({ edit, mayMint, isSameProvider }: Change): SelectionBindingEdit {
  if (edit.kind === 'model' && edit.relation && mayMint)
    return { type: 'family-member-edit', relation: edit.relation }
  if (!isSameProvider || edit.kind === 'presentation' || edit.kind === 'reset')
    return { type: 'owner-retarget' }
  if (edit.kind === 'carrier') return { type: 'independent-carrier-edit', axes: edit.axes }
  return { type: edit.kind === 'model' ? 'exact-model-edit' : 'unrelated-edit' }
}
