import type { Experiment, ExperimentCandidate } from '../../contracts/records/automation/experiment.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { generatedTextLanguageName, readSystemLanguages } from '../../frame/text/locales.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { enablePrWatchFromDefault } from '../../forge/pull-requests/watch/enablePrWatchFromDefault.ts'
import { definedOnly } from '../../runtime/client/apiPath.ts'
import { generatePrSummaryWithFallback } from '../../git/agents/commitGen.ts'
import { writersOf } from '../../git/actions/commit.ts'
import { getThread } from '../../state/selectors/records.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { candidateIds, leaveExperimentView, patchThreads } from './candidateThreads.ts'
import {
  candidateMessage,
  candidateWorktreeLocation,
  commitCandidateChanges,
  refreshProject,
} from './candidateWorktrees.ts'
import { commitManagedExperimentRemoval } from './rootExperimentAuthority.ts'
import { withExperimentOperation } from './withExperimentOperation.ts'

/**
 * Opens a pull request with the changes of one candidate, and ends the experiment. Its threads and worktrees
 * stay.
 */
export function createExperimentPr(experimentId: string, threadId: string): Promise<boolean> {
  async function create(experiment: Experiment, project: Project): Promise<boolean> {
    const candidate = experiment.candidates.find((one) => one.threadId === threadId)
    if (!candidate) return false
    const { number, source } = await openPullRequest(experiment, project, candidate)

    // The pull request exists now, so announce it. If a later step fails, a separate message says so.
    toast.success(t('Pull request #{number} was opened.', { number: String(number) }))
    const { worktreeBranch: headBranch, worktreePath } = candidate
    await enablePrWatchFromDefault({ project, prNumber: number, source, headBranch, worktreePath })
    await release(experiment).catch((error: unknown) =>
      toast.warning(
        t("The experiment couldn't be ended. {reason}", { reason: translateErrorMessage(error) }),
      ),
    )
    captureProductEvent('experiment.completed', () => ({
      action: 'pull_request',
      candidate_count: experiment.candidates.length,
    }))
    refreshProject(project)
    return true
  }
  return withExperimentOperation(experimentId, create, t("The pull request couldn't be opened."))
}

async function openPullRequest(experiment: Experiment, project: Project, candidate: ExperimentCandidate) {
  const { worktreeBranch: branch } = candidate
  const worktree = await candidateWorktreeLocation(project, candidate)
  await commitCandidateChanges(worktree, candidate, candidateMessage(experiment))
  await callHost('gitPush', { projectLocation: worktree, branch, setUpstream: true })

  const branches = { projectLocation: project.location, branch, baseBranch: experiment.baseBranch }
  const writer = writerOf(candidate)
  const writeAny = () =>
    generatePrSummaryWithFallback({
      ...writersOf({ project, projectLocation: project.location, worktreePath: candidate.worktreePath }),
      projectLocation: project.location,
      language: writer.language,
      invoke: (request) => callHost('generatePrSummary', { ...request, ...branches }),
    })
  const summary = await callHost('generatePrSummary', { ...branches, ...writer })
    .catch(writeAny)
    .catch(() => undefined)
  // Don't describe the pull request with the user's prompt. It may contain logs and names, which the whole
  // team would see before the user can check the text.
  const { title, body } = summary?.title.trim()
    ? { title: summary.title.trim(), body: summary.description.trim() }
    : { title: experiment.title || branch, body: '' }
  const create = () => callHost('ghCreatePr', { ...branches, title, body, isDraft: false })
  // Try again, because only the answer may have been lost. The host then returns the existing pull request
  // instead of opening a second one.
  return create().catch(create)
}

/** Returns the agent and model that write the pull request's description: the same that wrote the changes. */
function writerOf(candidate: ExperimentCandidate) {
  const config = getThread(candidate.threadId)?.config
  const { model = '', effort, fast } = config ?? candidate
  return definedOnly({
    agentKind: candidate.agentKind,
    selection: definedOnly({
      model,
      effort,
      fast,
      thinking: config?.thinking,
      contextSize: config?.contextSize,
    }),
    language: generatedTextLanguageName(
      'match-app',
      useSharedSettingsStore.getState().locale,
      readSystemLanguages(),
    ),
  })
}

async function release(experiment: Experiment): Promise<void> {
  await commitManagedExperimentRemoval(experiment.id, 'release')
  leaveExperimentView(experiment.id)
  patchThreads(candidateIds(experiment), { groupId: undefined, groupName: undefined })
}
