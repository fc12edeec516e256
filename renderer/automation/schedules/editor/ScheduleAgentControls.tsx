import { resolveEffort } from '../../../agents/modelOptions.ts'
import { resolvePresentationCapabilities } from '../../../agents/presentationStatus.ts'
import { buildModelPickerControls } from '../../../composer/controls/model/buildModelPickerControls.tsx'
import { providerEntriesForPicker } from '../../../composer/controls/model/pickerEntries.ts'
import { ComposerToolbar } from '../../../composer/controls/ComposerToolbar.tsx'
import { getProviderComposerControls } from '../../../composer/registries.ts'
import type { ComposerControl } from '../../../composer/types.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { isSupervised, scheduledPolicy } from '../../../contracts/records/agents/capabilities.ts'
import { t } from '../../../frame/text/t.ts'
import { resolveFastForModel } from '../../../agents/threadConfig/threadConfigFields.ts'
import { ScheduleFieldRow, type DraftProps } from './fields.tsx'

/**
 * Selects the schedule's agent, model, effort, speed and permissions, with the same controls as for a new
 * thread.
 */
export function ScheduleAgentControls({
  draft,
  agents,
  onChange,
}: DraftProps & { agents: readonly AgentStatus[] }) {
  const agent = agents.find(({ kind }) => kind === draft.agentKind)

  function pick({ agentKind, model }: { agentKind: string; model: string }): void {
    const picked = agents.find(({ kind }) => kind === agentKind)
    if (!picked) return
    onChange({
      agentKind,
      model,
      effort: resolveEffort(picked.capabilities, model, draft.effort),
      fast: resolveFastForModel(picked, model, draft.fast),
      ...(agentKind !== draft.agentKind && { heartbeatTargetThreadId: '', permissions: {} }),
    })
  }

  const capabilities = agent && resolvePresentationCapabilities(agent.capabilities, 'gui')
  // If the schedule's agent is no longer available, use the capabilities of another one, so that the model
  // picker is still shown and the user can select another agent.
  const anyCapabilities = capabilities ?? agents[0]?.capabilities
  const modelControls =
    anyCapabilities &&
    buildModelPickerControls({
      providers: providerEntriesForPicker(agents, { presentationMode: 'gui' }),
      selectedAgentKind: draft.agentKind,
      model: draft.model,
      effort: draft.effort || undefined,
      fast: draft.fast,
      capabilities: anyCapabilities,
      presentationMode: 'gui',
      includeFastToggle: true,
      onProviderModelChange: pick,
      // Changing the effort or speed can also select another model of the same family, so store all three.
      onConfigPatch: ({ model = draft.model, effort = draft.effort, fast = draft.fast }) =>
        onChange({ model, effort, fast }),
    }).filter(({ kind }) => agent || kind === 'provider-model')
  const approvalPolicy = capabilities && scheduledPolicy(capabilities, draft.permissions.approvalPolicy)
  // A run in an existing thread uses that thread's permissions, so don't offer any here.
  const permissionControls =
    capabilities && draft.automationMode !== 'heartbeat'
      ? (getProviderComposerControls(draft.agentKind)?.({
          capabilities,
          config: { model: draft.model, ...draft.permissions, approvalPolicy },
          isDisabled: false,
          onConfigChange: ({ approvalPolicy, sandboxMode, approvalsReviewer }) =>
            onChange({ permissions: { approvalPolicy, sandboxMode, approvalsReviewer } }),
        }).filter((control) => 'iconKind' in control && control.iconKind === 'permission') ?? [])
      : []
  return (
    <>
      <ScheduleFieldRow label={t('Agent and model')}>
        {modelControls ? (
          <div className="-my-1 -ms-[3px] min-w-0 flex-1">
            {!agent && (
              <p className="ms-[3px] pt-1 text-warning">
                {t("The agent isn't available. Choose another one.")}
              </p>
            )}
            <ComposerToolbar controls={modelControls} />
          </div>
        ) : (
          <p className="text-muted">{t('No agent is available.')}</p>
        )}
      </ScheduleFieldRow>
      {permissionControls.length > 0 && (
        <ScheduleFieldRow
          label={permissionName(permissionControls) ?? t('Permissions')}
          description={
            approvalPolicy && isSupervised(approvalPolicy)
              ? t('If the agent needs your permission, the run waits for you.')
              : t('The agent may run commands without asking you.')
          }
        >
          <div className="-my-1 -ms-[3px] min-w-0 flex-1">
            <ComposerToolbar controls={permissionControls} />
          </div>
        </ScheduleFieldRow>
      )}
    </>
  )
}

/** Returns the agent's own name for its permissions, such as "Agent", if it has one. */
const permissionName = ([control]: readonly ComposerControl[]) =>
  control && 'placeholder' in control ? control.placeholder : undefined
