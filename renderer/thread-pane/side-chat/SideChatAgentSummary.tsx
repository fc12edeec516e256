/*
 * Resolves the side chat's thread, or before there is one its source and selection, to an agent
 * status and then to a single label.
 */
import { formatModelSelectionLabel } from '../../agents/modelLabels.ts'
import { getProviderManifest } from '../../agents/providerManifest.ts'
import type { SideChatEntry } from '../../contracts/shell/sideChat.ts'
import { t } from '../../frame/text/t.ts'
import { useInstalledAgentStatuses } from '../../state/selectors/agentStatuses.ts'
import { useProject, useThread } from '../../state/selectors/records.ts'

/** Shows the agent and model of a side chat, in one line. */
export function SideChatAgentSummary({
  entry,
  threadId,
}: {
  entry: SideChatEntry
  threadId?: string | undefined
}) {
  const thread = useThread(threadId ?? entry.existingThreadId)
  // Without a thread, the selection is spread last, so its agent and config replace those of the
  // source, while project and server still come from the source.
  const { agentKind, config, projectId, remoteServerId } = thread ?? { ...entry.source, ...entry.selection }
  const projectLocation = useProject(projectId)?.location
  const agent = useInstalledAgentStatuses({ remoteServerId, projectLocation }).find(
    ({ kind }) => kind === agentKind,
  )
  const manifest = getProviderManifest(agentKind)
  // An installed agent's own label wins, then the translated manifest label, then the bare kind.
  const label = agent?.label ?? (manifest ? t(manifest.label) : agentKind)
  return (
    <span className="min-w-0 truncate text-xs text-muted">
      {[label, formatModelSelectionLabel(agent, config)].filter(Boolean).join(' · ')}
    </span>
  )
}
