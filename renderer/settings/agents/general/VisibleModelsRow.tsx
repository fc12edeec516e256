/*
 * Shows the settings row in which the user picks the visible models. The agents and the provider
 * order become groups for the picker and a list of providers, and that list, combined with the
 * current host's hidden models, gives the hidden ids by key. A change in the picker goes to the
 * host adapter, and a rejected write ends as a failure message. The hooks that read the host throw
 * outside an `AgentHostAdapterProvider`.
 */
import { useMemo } from 'react'
import { useTextMemo } from '../../../frame/text/memo.ts'
import { buildVisibleModelsGroups } from '../../../agents/visibleModels/buildVisibleModelsGroups.ts'
import { resolveHiddenModelsByKey } from '../../../agents/visibleModels/resolveHiddenModelsByKey.ts'
import { VisibleModelsPicker } from '../../../agents/visibleModels/VisibleModelsPicker.tsx'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { rowProps } from '../../search/defineRows.ts'
import { AGENTS_GENERAL_ROWS } from '../../search/rows/agentsGeneral.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { RUNTIME_SLOTS_BY_KIND } from '../catalog/agentCatalog.ts'
import {
  useAgentHostAdapter,
  useCanEditAgentSettings,
  useHostHiddenModels,
} from '../host/agentHostContext.tsx'

type Props = { agents: readonly AgentStatus[]; providerOrder?: readonly string[] }

/**
 * One shared array keeps its identity between renders. A `[]` written as the parameter's default
 * would be new each time and make the memo below rebuild the groups on each render.
 */
const NO_ORDER: readonly string[] = []

/** Selects the visible models of one agent or of all. Renders nothing if no models are known. */
export function VisibleModelsRow({ agents, providerOrder = NO_ORDER }: Props) {
  const host = useAgentHostAdapter()
  const hidden = useHostHiddenModels()
  const canEdit = useCanEditAgentSettings()
  const { groups, surfaceProviders } = useTextMemo(
    () => buildVisibleModelsGroups({ agents, providerOrder, runtimeSlotsByBaseKind: RUNTIME_SLOTS_BY_KIND }),
    [agents, providerOrder],
  )
  const hiddenIdsByKey = useMemo(
    () => resolveHiddenModelsByKey(surfaceProviders, hidden),
    [surfaceProviders, hidden],
  )
  // Must stay below the hooks, because React needs the same hooks to run in every render.
  if (groups.length === 0) return null
  const texts = rowProps(AGENTS_GENERAL_ROWS.visibleModels)
  return (
    <SettingsRow {...texts}>
      <VisibleModelsPicker
        groups={groups}
        hiddenIdsByKey={hiddenIdsByKey}
        listAriaLabel={texts.title}
        isDisabled={!canEdit}
        triggerClassName="min-w-20 tabular-nums"
        onHiddenIdsChange={(lists) => void host.setHiddenModels(lists).catch(showFailure)}
      />
    </SettingsRow>
  )
}
