import type { WorkflowRun } from '../records/threads/workflowRun.ts'

/** Time of the latest activity in a workflow's run, in milliseconds. */
export function latestWorkflowActivityAt(
  run: Pick<WorkflowRun, 'phases' | 'unphasedAgents' | 'startTime' | 'durationMs'>,
): number | undefined {
  const agents = [...run.phases.flatMap((phase) => phase.agents), ...run.unphasedAgents]
  const end = run.startTime !== undefined && run.durationMs !== undefined && run.startTime + run.durationMs
  const times = [
    ...agents.flatMap((agent) => [agent.queuedAt, agent.startedAt, agent.lastProgressAt]),
    run.startTime,
    end,
  ].filter((time) => typeof time === 'number')
  return times.length > 0 ? Math.max(...times) : undefined
}

/** Whether the run is still active. A run without a status counts as active. */
export function isWorkflowRunActive(run: Pick<WorkflowRun, 'status'>): boolean {
  return run.status === undefined || run.status === 'running'
}
