import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import type { DesktopSettingsPatch } from '../../contracts/settings/desktopSettings.ts'
import type { GeneratorSelection } from '../../contracts/settings/generatorSettings.ts'
import { SELECTION_BINDING_AXES } from '../threadConfig/selectionBinding.ts'
import type { ModelConfig } from '../modelPickerChange.ts'
import { sortByUtilityOrder, type UtilityTaskChoice } from '../utilityTask.ts'
import {
  bindUtilityTaskSelectionEdit,
  readUtilityTaskSelection,
  UTILITY_TASK_PRESENTATION_MODE,
  type UtilityTaskSelectionEdit,
} from '../utilityTaskSelection.ts'

export type ModelRole = 'titleGen' | 'commitGen' | 'conflictResolver'

const WSL_TWINS = {
  titleGen: 'wslTitleGen',
  commitGen: 'wslCommitGen',
  conflictResolver: 'wslConflictResolver',
} as const

/**
 * Returns the names of the settings for a role, which is a small task such as writing titles. `canonical`
 * contains the whole selection, and takes precedence over `model`, `effort` and `fast`.
 */
export function modelRoleKeys(role: ModelRole, wsl: boolean) {
  const name = wsl ? WSL_TWINS[role] : role
  return {
    provider: `${name}Provider`,
    model: `${name}Model`,
    effort: `${name}Effort`,
    fast: `${name}Fast`,
    canonical: `${name}Selection`,
  } as const
}
type ModelRoleKeys = ReturnType<typeof modelRoleKeys>

/** `provider` is "auto", "disabled" or the kind of an agent. */
export type ModelRoleChoice = UtilityTaskChoice & { provider: string }
export type ModelRoleValues = ModelRoleChoice & { selection?: GeneratorSelection | undefined }

export function readModelRoleValues(settings: DesktopSettingsPatch, keys: ModelRoleKeys): ModelRoleValues {
  return {
    provider: settings[keys.provider] ?? 'auto',
    model: settings[keys.model] ?? '',
    effort: settings[keys.effort] ?? '',
    fast: settings[keys.fast] ?? false,
    selection: settings[keys.canonical],
  }
}

export function modelRolePatch(
  keys: ModelRoleKeys,
  provider: string,
  selection: GeneratorSelection,
): DesktopSettingsPatch {
  return {
    [keys.provider]: provider,
    [keys.model]: selection.model,
    [keys.effort]: selection.effort ?? '',
    [keys.fast]: selection.fast ?? false,
    [keys.canonical]: selection,
  }
}

/**
 * Returns the changed settings for a role (a small task such as writing titles), or undefined if nothing
 * changes.
 */
export function applyModelRoleChange(
  current: ModelRoleValues,
  next: ModelRoleChoice,
  edit: UtilityTaskSelectionEdit,
  presentation: PresentationMode | undefined,
): GeneratorSelection | undefined {
  const isSameProvider = next.provider === current.provider
  if (edit.kind === 'family-noop' && isSameProvider) return undefined
  const previous = readUtilityTaskSelection(current.selection, current)
  return bindUtilityTaskSelectionEdit({
    previous,
    next: editedSelection(previous, next, edit),
    owner: { agentKind: next.provider, presentationMode: presentation ?? UTILITY_TASK_PRESENTATION_MODE },
    isSameProvider,
    mayMint: presentation !== undefined,
    edit,
  })
}

function editedSelection(
  previous: GeneratorSelection,
  next: ModelRoleChoice,
  edit: UtilityTaskSelectionEdit,
): GeneratorSelection {
  if (edit.kind === 'reset') return { model: '', effort: '', fast: false }
  if (edit.kind !== 'model' && edit.kind !== 'carrier') return previous
  const isModel = edit.kind === 'model'
  const values: ModelConfig =
    edit.patch ?? (isModel ? {} : { ...previous, effort: next.effort, fast: next.fast })
  // `patch` may contain other fields, such as `workflows`. Leave them out, because the settings for a small
  // task can't store them.
  const axes = isModel ? SELECTION_BINDING_AXES.filter((axis) => axis in values) : edit.axes
  const edited = { ...previous, ...(isModel && { model: next.model }) }
  for (const axis of axes) {
    if (values[axis] === undefined) delete edited[axis]
    else Object.assign(edited, { [axis]: values[axis] })
  }
  return edited
}

/**
 * Returns the agent that is selected first when the user switches to a custom choice: the one that `auto`
 * would use, otherwise one that can do the task.
 */
export function firstChoice(
  statuses: readonly AgentStatus[],
  eligible: readonly AgentStatus[],
  getCandidates: (statuses: readonly AgentStatus[], provider: string) => AgentStatus[],
): AgentStatus | undefined {
  const [automatic] = getCandidates(statuses, 'auto')
  const inOrder = sortByUtilityOrder(eligible)
  return automatic ?? inOrder.find(({ kind }) => getCandidates(statuses, kind).length > 0) ?? inOrder[0]
}
