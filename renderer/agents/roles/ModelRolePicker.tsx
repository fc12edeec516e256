import { useMemo } from 'react'
import { buildModelPickerControls } from '../../composer/controls/model/buildModelPickerControls.tsx'
import { resolveFamilySelection } from '../../composer/controls/model/configEdits.ts'
import { providerEntriesForPicker } from '../../composer/controls/model/pickerEntries.ts'
import { ComposerToolbar } from '../../composer/controls/ComposerToolbar.tsx'
import type { ConfigPatchHandler, ModelPick } from '../../composer/types.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { SELECTION_BINDING_AXES } from '../threadConfig/selectionBinding.ts'
import { resolveFastForModel } from '../threadConfig/threadConfigFields.ts'
import { findModelFamily } from '../modelFamilies.ts'
import type { ModelConfig } from '../modelPickerChange.ts'
import { resolvePresentationCapabilities } from '../presentationStatus.ts'
import { readUtilityTaskSelection, type UtilityTaskSelectionEdit } from '../utilityTaskSelection.ts'
import type { ModelRoleCardProps } from './ModelRoleCard.tsx'

type Props = Pick<ModelRoleCardProps, 'values' | 'presentationMode' | 'resolve' | 'onConfigChange'> & {
  agent: AgentStatus
  eligible: readonly AgentStatus[]
  isDisabled: boolean
}

/** Selects the model and effort for a small task, such as writing titles. Uses the composer's controls. */
export function ModelRolePicker({
  agent,
  eligible,
  values,
  isDisabled,
  presentationMode,
  resolve,
  onConfigChange,
}: Props) {
  const providers = useMemo(
    () => providerEntriesForPicker(eligible, presentationMode && { presentationMode }),
    [eligible, presentationMode],
  )
  const inMode = (status: AgentStatus): AgentStatus =>
    presentationMode
      ? { ...status, capabilities: resolvePresentationCapabilities(status.capabilities, presentationMode) }
      : status
  const { provider } = values
  const { capabilities } = inMode(agent)
  const {
    model,
    effort = '',
    fast = false,
    thinking,
    contextSize,
  } = readUtilityTaskSelection(values.selection, values)
  const isAuto = provider === 'auto'
  const resolved = isAuto ? resolve(inMode(agent), '', '') : resolve(inMode(agent), model, effort)
  // For `auto`, show the model that would be used, not the empty selection that is stored.
  const shown =
    values.selection && (model || !isAuto)
      ? { model: model || resolved.model, effort, fast }
      : { ...resolved, fast: !isAuto && fast }
  const report = (agentKind: string, next: ModelConfig, edit: UtilityTaskSelectionEdit) =>
    onConfigChange(
      {
        provider: agentKind,
        model: next.model ?? model,
        effort: next.effort ?? effort,
        fast: next.fast ?? fast,
      },
      edit,
    )

  function pick({ agentKind, model: picked, selectionIntent }: ModelPick): void {
    const found = eligible.find(({ kind }) => kind === agentKind)
    const target = found && inMode(found)
    const isSame = agentKind === provider
    if (target && [picked, model].some((id) => findModelFamily(target.capabilities, id))) {
      const isFamily = selectionIntent === 'family'
      const config = { model, effort, fast, thinking, contextSize }
      const patch = resolveFamilySelection(target.capabilities, config, {
        kind: isFamily ? 'family' : 'model',
        model: picked,
      })
      if (!patch) return
      if (Object.keys(patch).length === 0) return report(agentKind, {}, { kind: 'family-noop' })
      const relation = isFamily ? findModelFamily(target.capabilities, patch.model ?? model) : undefined
      return report(agentKind, patch, { kind: 'model', relation, patch })
    }
    if (!target || (isSame && picked === model))
      return report(agentKind, { model: picked }, { kind: 'model' })
    const patch = {
      effort: resolve(target, picked, isSame ? effort : '').effort,
      fast: resolveFastForModel(target, picked, isSame && fast),
    }
    report(agentKind, { ...patch, model: picked }, { kind: 'model', patch })
  }

  const change: ConfigPatchHandler = (patch, origin) => {
    if (patch.model) {
      const relation = origin === 'family-resolved' ? findModelFamily(capabilities, patch.model) : undefined
      return report(provider, patch, { kind: 'model', relation, patch })
    }
    const axes = SELECTION_BINDING_AXES.filter((axis) => axis in patch)
    if (axes.length > 0) report(provider, patch, { kind: 'carrier', axes, patch })
  }

  const controls = buildModelPickerControls({
    ...shown,
    thinking,
    contextSize,
    providers,
    selectedAgentKind: agent.kind,
    capabilities,
    presentationMode,
    isDisabled,
    onProviderModelChange: pick,
    onConfigPatch: change,
  })
  return (
    <div className="quorvane-composer-shell--preserve-disabled -ml-2">
      <ComposerToolbar controls={controls} />
    </div>
  )
}
