/*
 * Shows one crew member, either the lead agent or a helper, with controls for its model, effort,
 * context size and fast mode. The row keeps no state: it looks up the provider and model of the
 * given selection and reports changes to the parent. Model and effort picks go through apply,
 * which has applyCrewMemberPick work out the next selection from the provider's capabilities. A
 * context size is written straight into the selection, and the lead's fast mode may belong to a
 * separate control of the model.
 */
import { ArrowRightLeft, Pencil, Zap } from 'lucide-react'
import type { ReactNode } from 'react'
import { EffortControl } from '../../../agents/controls/EffortControl.tsx'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import { ModelMenu } from '../../../agents/menu/ModelMenu.tsx'
import type { ModelMenuChange } from '../../../agents/menu/modelMenuItem.ts'
import {
  buildModelPickRow,
  distinctSubLabel,
  modelFamilyDisplay,
} from '../../../agents/menu/modelPickRows.ts'
import type { ModelPickerProvider } from '../../../agents/menu/providerEntries.ts'
import { effortLabel } from '../../../agents/modelLabels.ts'
import type { AgentSelection, CrewRole } from '../../../contracts/records/threads/threadConfig.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import type { CrewRosterModel } from '../../types.ts'
import { CrewEditedMark, CrewReadOnlyMark, CrewRoleBadge } from './crewMarks.tsx'
import {
  applyCrewMemberPick,
  crewMemberContextSizes,
  crewMemberContextValue,
  crewMemberEffortState,
  type CrewMemberPick,
} from './crewMembers.ts'

type Props = {
  model: CrewRosterModel
  selection: AgentSelection
  /** The role of a helper. Undefined for the lead agent. */
  role?: CrewRole
  isEdited: boolean
  /** The form that edits the helper's role, while it is open. */
  editor?: ReactNode
  /**
   * Gets the complete new selection, not a patch.
   */
  onSelectionChange: (selection: AgentSelection) => void
  /**
   * Opens or closes the editor for a helper's role. For the lead agent, opens the dialog that hands the
   * thread over to another agent.
   */
  onAction?: (() => void) | undefined
}

/**
 * The props of the row with the values that it has already looked up, so that the effort and fast
 * mode parts work with the same provider.
 */
type Member = Props & {
  name: string
  provider: ModelPickerProvider | undefined
  onPick: (pick: CrewMemberPick) => void
}

export function CrewMemberRow(props: Props) {
  const { model, selection, role, editor, onSelectionChange, onAction } = props
  const providers = role ? model.helperOptions.providers : model.leadProviders
  // Undefined if the agent isn't in the list. The row then shows the agent kind in place of the
  // provider's label, has no effort control and ignores effort picks.
  const provider = providers.find(({ kind }) => kind === selection.agentKind)
  const listed = provider?.capabilities.models.find(({ id }) => id === selection.model)
  const name = role?.label ?? t('Lead')
  // Extra text beside the model, left out if the provider is unknown or `modelFamilyDisplay` has a
  // result for the model. A model that isn't listed, or has no distinct sublabel, gets the
  // provider's label.
  const note =
    provider &&
    !modelFamilyDisplay(provider.capabilities, selection.model) &&
    ((listed && distinctSubLabel(buildModelPickRow(listed, provider.capabilities))) ?? provider.label)

  // Does nothing without a provider, or if `applyCrewMemberPick` returns no selection.
  function apply(pick: CrewMemberPick, from = provider): void {
    const next = from && applyCrewMemberPick(from.capabilities, selection, pick, from.kind)
    if (next) onSelectionChange(next)
  }

  // The pick may belong to another agent than the current one, so its own provider is looked up.
  // With the default of `apply`, the model would be checked against the capabilities of the old
  // agent.
  function handleModel({ agentKind, ...picked }: ModelMenuChange): void {
    const from = providers.find(({ kind }) => kind === agentKind)
    if (from) apply({ kind: 'model', ...picked }, from)
  }

  const member = { ...props, name, provider, onPick: apply }
  return (
    <div role="group" aria-label={name} className={`shrink-0 rounded-md ${editor ? 'bg-default-soft' : ''}`}>
      <div className="flex min-h-11 items-center gap-1 p-1 pl-2">
        <CrewEditedMark isEdited={props.isEdited} />
        <AgentProviderIcon
          kind={selection.agentKind}
          icon={provider?.icon}
          fallbackLabel={provider?.label ?? selection.agentKind}
          className="size-4 shrink-0"
        />
        <div className="flex min-w-0 flex-1 flex-col">
          <div
            className={`flex min-w-0 items-center ${listed ? '[&_button]:font-medium [&_button]:text-foreground' : ''}`}
          >
            <ModelMenu
              triggerAppearance="label"
              triggerLabel={model.helperOptions.modelLabelOf(selection)}
              menuLabel={t('Model for {member}', { member: name })}
              providers={providers}
              currentAgentKind={selection.agentKind}
              currentModel={selection.model}
              lockedAgentKind={role || model.isDraft ? undefined : selection.agentKind}
              isDisabled={model.isDisabled}
              onChange={handleModel}
            />
            {note && (
              <span title={note} className="min-w-0 flex-1 truncate text-2xs text-muted">
                {note}
              </span>
            )}
          </div>
          <div className="flex items-center gap-1 empty:hidden">
            <MemberEffort {...member} />
            {role?.noEdits && <CrewReadOnlyMark />}
          </div>
        </div>
        <CrewRoleBadge role={role} />
        <div className="flex shrink-0">
          <MemberFast {...member} />
          {onAction ? (
            <IconButton
              size="sm"
              label={role ? t('Edit {member}', { member: name }) : t('Continue in another agent')}
              aria-expanded={role && Boolean(editor)}
              isDisabled={model.isDisabled}
              onPress={onAction}
            >
              {role ? <Pencil /> : <ArrowRightLeft />}
            </IconButton>
          ) : (
            <span className="w-(--control-height-sm)" />
          )}
        </div>
      </div>
      {editor}
    </div>
  )
}

function MemberEffort({ model, selection, role, name, provider, onPick, onSelectionChange }: Member) {
  if (!provider) return null
  const { capabilities } = provider
  const { efforts, effortValue } = crewMemberEffortState(capabilities, selection)
  const contextSizes = crewMemberContextSizes(capabilities, selection.model)
  // With nothing to choose, the effort is plain text, or absent if there is no value. For example,
  // the single effort 'high' without context sizes shows just its label, while 'low' and 'high'
  // give a control.
  if (efforts.length <= 1 && contextSizes.length === 0)
    return effortValue && <span className="px-1 text-xs text-muted">{effortLabel(effortValue)}</span>
  // A single effort is passed as an empty list, so that the control then offers only the context
  // sizes. A change of context size asks for confirmation only for the lead agent of a thread that
  // is no longer a draft.
  return (
    <EffortControl
      triggerAppearance="label"
      label={t('Effort for {member}', { member: name })}
      efforts={efforts.length > 1 ? efforts.map((id) => ({ id, label: effortLabel(id) })) : []}
      effortValue={effortValue}
      contextSizes={contextSizes}
      contextValue={crewMemberContextValue(capabilities, selection)}
      confirmContextChange={!role && !model.isDraft}
      isDisabled={model.isDisabled}
      onEffortChange={(value) => onPick({ kind: 'effort', value })}
      onContextChange={(contextSize) => onSelectionChange({ ...selection, contextSize })}
    />
  )
}

function MemberFast({ model, selection, role, name, provider, onPick }: Member) {
  const own = provider && crewMemberEffortState(provider.capabilities, selection)
  // Only the lead agent can have a separate control. If there is one, it decides the state and
  // whether it can change, and it gets the press.
  const control = role ? undefined : model.leadFastControl
  // `??` lets a false from the control win: if `control.isSelected` is false and
  // `own.fastSelected` is true, fast mode shows as off.
  const isOn = control?.isSelected ?? own?.fastSelected ?? false
  const canToggle = control
    ? !control.isDisabled && !control.disabledReason && control.onChange !== undefined
    : own?.fastAvailable === true
  // Used as the tooltip only while the mode can't be toggled. A lead control that is disabled
  // without a reason falls back to the reason from the member's own state.
  const reason =
    control?.disabledReason ?? own?.fastDisabledReason ?? t("Fast mode isn't available for this model.")
  // `aria-disabled` doesn't block presses, so `onPress` has to check `canToggle` itself.
  // `model.isDisabled` does disable the button.
  return (
    // Don't disable the button, because it must be focusable to show the reason.
    <IconButton
      size="sm"
      label={t('Fast mode for {member}', { member: name })}
      tooltip={canToggle ? t('Fast') : reason}
      isActive={isOn && canToggle}
      aria-disabled={!canToggle || undefined}
      isDisabled={model.isDisabled}
      className={canToggle ? '' : 'opacity-40'}
      onPress={() =>
        canToggle && (control ? control.onChange?.(!isOn) : onPick({ kind: 'fast', value: !isOn }))
      }
    >
      <Zap className={isOn ? 'fill-current' : ''} />
    </IconButton>
  )
}
