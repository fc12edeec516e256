import { refreshAgentStatusOn } from '../../../agents/statuses/detectAgents.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { hasSeveralProviders, readerOf } from '../../../contracts/records/agents/agentsAllowedToRead.ts'
import { isNamedModel } from '../../../contracts/records/agents/modelNames.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { makeThreadTitle } from '../../../contracts/helpers/makeThreadTitle.ts'
import { renameThreadCommand } from '../catalog/threadCommands.ts'
import { generateThreadTitle } from './generateThreadTitle.ts'

/** Requests a generated title for a thread. Ignores it if the thread was renamed before the title arrives. */
export function requestThreadTitle(
  threadId: string,
  projectLocation: ProjectLocation,
  agentStatuses: readonly AgentStatus[],
  titlePrompt: string,
  titleToReplace = makeThreadTitle(titlePrompt),
): void {
  const find = () => useAppStore.getState().threads.find(({ id }) => id === threadId)
  const thread = find()
  if (!thread) return
  const reader = readerOf(thread)
  async function rename(): Promise<void> {
    const agent = agentStatuses.find(({ kind }) => kind === reader.agentKind)
    const isUnsure = agent && hasSeveralProviders(agent) && !isNamedModel(reader.model)
    // Read again which model the user has set. Before the user did that, the agent may have had only a free
    // service, which must not get the prompt now.
    const current = isUnsure && (await refresh(agent, projectLocation))
    const statuses = current ? agentStatuses.map((each) => (each === agent ? current : each)) : agentStatuses
    const title = await generateThreadTitle(projectLocation, statuses, titlePrompt, [reader])
    if (title?.trim() && find()?.title === titleToReplace) renameThreadCommand(threadId, title.trim())
  }
  ignoreFailure(rename()) // The thread keeps its current title.
}

const refresh = (agent: AgentStatus, { remoteServerId }: ProjectLocation) =>
  refreshAgentStatusOn(agent, remoteServerId).catch(() => undefined)
