import { getHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { agentStatusesForLocation } from '../../../agents/agentStatusesForLocation.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { promptTitleText, titlePromptFor } from '../../../state/threads/threadTitles.ts'

export type LaunchAgentContext = {
  /** None while the machine has not reported the agent. */
  agentStatus: AgentStatus | undefined
  projectAgentStatuses: readonly AgentStatus[]
  /** What the prompt is about, in words; empty when it says nothing. */
  titlePrompt: string
}

/** What is known of the agents on a project's machine when one of them gets a first prompt. */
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
