import { resolveEffort } from '../../../agents/modelOptions.ts'
import { resolvePresentationCapabilities } from '../../../agents/presentationStatus.ts'
import { buildModelPickerControls } from '../../../composer/controls/model/buildModelPickerControls.tsx'
import { providerEntriesForPicker } from '../../../composer/controls/model/pickerEntries.ts'
import { ThreadComposer } from '../../../composer/controls/ThreadComposer.tsx'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../frame/text/t.ts'
import { resolveFastForModel } from '../../../state/config/threadConfigFields.ts'
import { ScheduleFieldRow, type DraftProps } from './fields.tsx'

/** The composer's own pickers for model, effort and speed. */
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
      ...(agentKind !== draft.agentKind && { heartbeatTargetThreadId: '' }),
    })
  }

  const controls =
    agent &&
    buildModelPickerControls({
      providers: providerEntriesForPicker(agents, { presentationMode: 'gui' }),
      selectedAgentKind: agent.kind,
      model: draft.model,
      effort: draft.effort || undefined,
      fast: draft.fast,
      capabilities: resolvePresentationCapabilities(agent.capabilities, 'gui'),
      presentationMode: 'gui',
      includeFastToggle: true,
      onProviderModelChange: pick,
      // Within a family of models, another effort or speed is another model.
      onConfigPatch: ({ model = draft.model, effort = draft.effort, fast = draft.fast }) =>
        onChange({ model, effort, fast }),
    })
  return (
    <ScheduleFieldRow label={t('Agent and model')}>
      {controls ? (
        <div className="min-w-0 flex-1 *:p-0!">
          <ThreadComposer
            toolbarOnly
            compact
            hideSubmitButton
            submitDisabled
            submitLabel=""
            controls={controls}
            onSubmit={() => {}}
          />
        </div>
      ) : (
        <p className="text-muted">{t("The agent isn't available.")}</p>
      )}
    </ScheduleFieldRow>
  )
}
