import { getHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { agentStatusesForLocation } from '../../../agents/agentStatusesForLocation.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { promptTitleText, titlePromptFor } from '../../../state/threads/threadTitles.ts'

export type LaunchAgentContext = {
  /** Undefined until the machine has reported the agent. */
  agentStatus: AgentStatus | undefined
  projectAgentStatuses: readonly AgentStatus[]
  /** The text to generate a title from. Empty if the prompt has none. */
  titlePrompt: string
}

/**
 * Collects what is needed to launch an agent: the agents on the project's machine, and the text from which
 * the thread's title is generated.
 */
export function launchAgentContext(
  project: Project,
  agentKind: string,
  prompt: string,
  segments?: readonly PromptSegment[],
): LaunchAgentContext {
  const { windows, wsl } = getHostAgentStatusLists(project.remoteServerId)
  const projectAgentStatuses = agentStatusesForLocation(project.location, windows, wsl)
  const agentStatus = projectAgentStatuses.find(({ kind }) => kind === agentKind)
  const text = promptTitleText(prompt, segments)
  return {
    agentStatus,
    projectAgentStatuses,
    titlePrompt: titlePromptFor(text, agentStatus?.capabilities.threadTitleCommands),
  }
}
