import type { WorkflowRun, WorkflowRunAgent } from '../../../contracts/records/threads/workflowRun.ts'
import type { WorkflowView } from '../../../state/conversation/projection/workflow/workflowRunView.ts'

export type WorkflowAgents = Pick<WorkflowRun, 'phases' | 'unphasedAgents'>

/**
 * Assigns the agents of a workflow's run to its planned phases. If the run's file doesn't contain the phases,
 * matches its agents with the planned ones by their order.
 */
export function mergePlannedAgents(run: WorkflowAgents | null, workflow: WorkflowView): WorkflowAgents {
  const planned = workflow.plannedAgents.length > 0 ? workflow.plannedAgents : workflow.liveAgents
  if (run && (run.phases.length > 0 || planned.length === 0)) return run
  const phases = workflow.phases.map(({ title }) => ({ title, agents: [] as WorkflowRunAgent[] }))
  const unphasedAgents: WorkflowRunAgent[] = []
  run?.unphasedAgents.forEach((agent, index) => {
    const plan = planned[index]
    if (!plan) return void unphasedAgents.push(agent)
    const { agentId, label, phaseTitle = plan.phaseTitle, model = plan.model } = agent
    const list = phases.find(({ title }) => title === phaseTitle)?.agents ?? unphasedAgents
    list.push({ ...agent, label: label === agentId ? plan.label : label, phaseTitle, model })
  })
  return { phases, unphasedAgents }
}
