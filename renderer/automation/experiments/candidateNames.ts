/*
 * Derives a candidate's display name and its git branch name from its settings. Both are computed
 * from their arguments alone, so the same input gives the same label wherever it is shown.
 */
import { formatModelSelectionLabel } from '../../agents/modelLabels.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ExperimentCandidate } from '../../contracts/records/automation/experiment.ts'
import { sanitizeWorktreeName } from '../../threads/actions/worktrees/sanitizeWorktreeName.ts'

type Named = Pick<ExperimentCandidate, 'agentKind' | 'agentLabel' | 'model' | 'effort' | 'fast'>

/**
 * The name of a candidate. `name` contains the model and effort, which distinguish the candidates, and
 * `details` the agent.
 */
export type CandidateName = { name: string; details: string }

export function candidateName(candidate: Named, agents: readonly AgentStatus[]): CandidateName {
  const { agentKind, agentLabel, model, effort, fast } = candidate
  const agent = agents.find(({ kind }) => kind === agentKind)
  const configuration = formatModelSelectionLabel(agent, { model, effort, fast })
  // An empty `agentLabel` falls back to the kind. Without a configuration label, the agent moves
  // up into `name`, so that `name` isn't left blank and `fullName` adds no separator.
  const label = agentLabel || agentKind
  return configuration ? { name: configuration, details: label } : { name: label, details: '' }
}

export const fullName = ({ name, details }: CandidateName) => (details ? `${name} · ${details}` : name)

export function candidateBranch(
  experiment: { id: string; title: string },
  label: string,
  number: number,
): string {
  // Cut after sanitizing, so the limit applies to the characters that end up in the branch. With
  // id `a1b2c3d4` and number 2, the name ends in `-a1b2c3-2`; the number separates candidates with
  // equal labels.
  const title = sanitizeWorktreeName(experiment.title).slice(0, 24)
  const agent = sanitizeWorktreeName(label).slice(0, 16)
  // Git refuses branch names with two consecutive dots.
  return `quorvane/experiment-${title}-${agent}-${experiment.id.slice(0, 6)}-${number}`.replace(
    /\.{2,}/g,
    '.',
  )
}
