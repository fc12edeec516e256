/*
 * Copies a workflow run without its agents' chats, both inside and outside phases, and leaves the
 * given run unchanged.
 */
import type { WorkflowRun, WorkflowRunAgent } from '../../contracts/records/threads/workflowRun.ts'

/** Removes the agents' chats from a run, because they can be large. */
export function stripWorkflowAgentChats<Run extends WorkflowRun | null>(run: Run): Run {
  if (!run) return run
  const hasChat = [run.unphasedAgents, ...run.phases.map(({ agents }) => agents)].some((agents) =>
    agents.some(({ chat }) => chat !== undefined),
  )
  // Returns the same object if there is nothing to remove, so that comparisons by reference still
  // hold.
  if (!hasChat) return run
  return {
    ...run,
    phases: run.phases.map((phase) => ({ ...phase, agents: phase.agents.map(withoutChat) })),
    unphasedAgents: run.unphasedAgents.map(withoutChat),
  }
}

function withoutChat(agent: WorkflowRunAgent): WorkflowRunAgent {
  // Agents without a chat are reused, not copied.
  if (agent.chat === undefined) return agent
  const { chat: _chat, ...others } = agent
  return others
}
