import { isRecord } from '../../../../contracts/helpers/isRecord.ts'
import { workflowPhases, type WorkflowPhase } from '../../../../contracts/helpers/workflowPhases.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { trimmedText } from '../../items/payload.ts'
import { callRun, callRunPaths, workflowDescription, workflowScript } from './workflowToolInfo.ts'
import { plannedWorkflowAgents, type PlannedAgent } from './workflowScriptPlan.ts'

export type WorkflowView = {
  phases: WorkflowPhase[]
  plannedAgents: PlannedAgent[]
  /**
   * The agents that the workflow reports while it runs. Empty if `plannedAgents` already lists the agents
   * from the workflow's script.
   */
  liveAgents: PlannedAgent[]
  description?: string
  runId?: string
  transcriptDir?: string
  /**
   * The path of the run's manifest, by which the host finds the run. Absent if the call doesn't say where the
   * run is stored.
   */
  manifestPath?: string
}

/**
 * Returns what a workflow call contains about its run: the plan from its script, and where the run can be
 * followed.
 */
export function workflowRunView(payload: RuntimePayload): WorkflowView {
  const script = workflowScript(payload)
  const phases = workflowPhases(script)
  const plannedAgents = plannedWorkflowAgents(script)
  const description = workflowDescription(payload)
  const manifestPath = callRunPaths(payload)?.manifestPath
  return {
    phases,
    plannedAgents,
    liveAgents: plannedAgents.length > 0 ? [] : liveAgents(payload, phases),
    ...(description && { description }),
    ...callRun(payload),
    ...(manifestPath && { manifestPath }),
  }
}

function liveAgents({ workflow }: RuntimePayload, phases: readonly WorkflowPhase[]): PlannedAgent[] {
  const descriptions = isRecord(workflow) ? workflow.liveDescriptions : undefined
  if (!Array.isArray(descriptions)) return []
  return descriptions.flatMap((description): PlannedAgent[] => {
    const label = trimmedText(description)
    const phaseTitle = phases.find(({ title }) => label?.startsWith(title))?.title
    return label ? [{ label, ...(phaseTitle && { phaseTitle }) }] : []
  })
}
