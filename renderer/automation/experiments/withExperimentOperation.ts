import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { getProject } from '../../state/selectors/records.ts'
import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { isRefusedByHook, showGitError } from '../../git/gitErrors.ts'
import { candidateIds, findThreadAtWork } from './candidateThreads.ts'
import { closeExperimentNotices, showExperimentFailure } from './experimentNotices.ts'
import { requireManagedExperimentAuthority } from './rootExperimentAuthority.ts'

const running = new Map<string, Promise<unknown>>()

/**
 * Runs an operation for which all agents of the experiment must be idle. Only one runs per experiment at a
 * time. If it can't run or fails, shows the reason and returns false.
 */
export async function withExperimentOperation(
  experimentId: string,
  operation: (experiment: Experiment, project: Project) => Promise<boolean>,
  failure?: string,
): Promise<boolean> {
  if (running.has(experimentId)) {
    toast.warning(t('Another operation on this experiment is still running. Wait until it has finished.'))
    return false
  }
  closeExperimentNotices(experimentId)
  return inTurn(experimentId, async () => {
    if (!(await isAuthorityAvailable())) return false
    const experiment = getExperimentById(experimentId)
    const project = experiment && getProject(experiment.projectId)
    if (!experiment || !project) return false
    const busy = findThreadAtWork(experiment)
    if (busy) {
      toast.warning(
        candidateIds(experiment).includes(busy.id)
          ? t('Wait until all candidates have finished.')
          : t("“{title}” is still working in a candidate's worktree.", { title: busy.title }),
      )
      return false
    }
    return operation(experiment, project).catch((error: unknown) => {
      // If a hook has refused a git command, show its output, which explains what to fix.
      if (isRefusedByHook(error)) showGitError(error)
      else showExperimentFailure(experimentId, error, failure)
      return false
    })
  })
}

/** Waits for running operations on the experiment, and blocks others until this one has finished. */
export async function inTurn<Result>(experimentId: string, work: () => Promise<Result>): Promise<Result> {
  const run = running.get(experimentId)?.then(work, work) ?? work()
  running.set(experimentId, run)
  try {
    return await run
  } finally {
    if (running.get(experimentId) === run) running.delete(experimentId)
  }
}

/** Whether experiments can be changed now. Shows the reason if not. */
export function isAuthorityAvailable(): Promise<boolean> {
  return requireManagedExperimentAuthority().then(
    () => true,
    (error: unknown) => {
      showFailure(error)
      return false
    },
  )
}
