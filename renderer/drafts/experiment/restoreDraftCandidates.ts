import { formatModelSelectionLabel } from '../../agents/modelLabels.ts'
import type { ExperimentLaunchRequest } from '../../automation/experiments/launchExperiment.ts'
import { projectAgents } from '../../automation/experiments/projectAgents.ts'
import { getProject } from '../../state/selectors/records.ts'
import { draftChoices, setDraftChoices } from '../../threads/submissions/draftChoices.ts'
import type { ClientSubmission } from '../../threads/submissions/submissionRecord.ts'

type Configuration = Pick<ExperimentLaunchRequest, 'baseBranch' | 'candidates'>

/**
 * When the text of an experiment returns to the draft, selects the experiment's agents there again. Without
 * them, the text would be sent to a single agent in the project's folder.
 */
export function restoreDraftCandidates({ content }: ClientSubmission): void {
  const { intent, configuration, checkpoint } = content
  const project = getProject(checkpoint.ownerId)
  if (intent !== 'experiment' || !project || draftChoices(project.id).candidates) return
  const { baseBranch, candidates } = configuration as Configuration
  const agents = projectAgents(project)
  setDraftChoices(project.id, {
    worktree: { isWorktree: true, baseBranch },
    candidates: candidates.map((candidate) => {
      const agent = agents.find(({ kind }) => kind === candidate.agentKind)
      const modelLabel = formatModelSelectionLabel(agent, { model: candidate.config.model })
      return { ...candidate, id: crypto.randomUUID(), modelLabel }
    }),
  })
}
