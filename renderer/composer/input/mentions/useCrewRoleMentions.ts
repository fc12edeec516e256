/*
 * Derives the crew's roles from its configuration and describes each with its agent and model.
 * Without a crew binding, the list is empty.
 */
import { formatModelSelectionLabel } from '../../../agents/modelLabels.ts'
import { getProviderManifest } from '../../../agents/providerManifest.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { crewBindingFromConfig } from '../../../contracts/records/agents/crewBinding.ts'
import type { CrewMember } from '../../../contracts/records/threads/threadConfig.ts'
import { useTextMemo } from '../../../frame/text/memo.ts'
import { t } from '../../../frame/text/t.ts'
import type { CrewMention } from './buildMentionResults.ts'

/**
 * Returns the helpers that an agent can start, so that the user can mention them with "@". `agents` provides
 * the names of their models.
 */
export function useCrewRoleMentions(
  crew: CrewMember | undefined,
  agents?: readonly AgentStatus[],
): CrewMention[] {
  return useTextMemo(
    () =>
      (crewBindingFromConfig({ crew })?.roles ?? []).map(({ label, selection }) => {
        const agent = agents?.find(({ kind }) => kind === selection.agentKind)
        const manifest = getProviderManifest(selection.agentKind)
        // Prefers the label of the matching agent status, then the translated one from the
        // manifest, then the raw kind. This way, a role still gets a description while `agents` is
        // missing or lacks its agent.
        const agentLabel = agent?.label ?? (manifest ? t(manifest.label) : selection.agentKind)
        return { label, detail: `${agentLabel} · ${formatModelSelectionLabel(agent, selection)}` }
      }),
    [crew, agents],
  )
}
