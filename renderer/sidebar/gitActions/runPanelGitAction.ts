/*
 * Runs one git action for a checkout and records its progress in the shared panel store. The key
 * built from the project and worktree ties the busy check, the flag and the phase to the same
 * checkout. An error from the action goes to the git error display, and the flag is reset whether
 * the action succeeds or fails.
 */
import { locationAtPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import {
  type ActionPhase,
  getGitReviewPanelState,
  gitReviewPanelKey,
  useGitReviewActionStore,
} from '../../git/useGitReviewActionStore.ts'
import { getProject } from '../../state/selectors/records.ts'
import { showGitError } from '../../threads/actions/git/gitErrors.ts'

const BUSY_FLAGS = [
  'isSyncing',
  'isMerging',
  'isPullingFromSource',
  'isCommitting',
  'isAbortingMerge',
  'isCreatingPr',
] as const

type PanelGitAction = {
  projectId: string
  worktreePath: string | undefined
  flag: (typeof BUSY_FLAGS)[number]
  phase?: ActionPhase
  run: (checkout: { project: Project; location: ProjectLocation }) => Promise<unknown>
}

/** One action at a time in a checkout, whether a row or git review began it: a second is dropped. Never rejects. */
export async function runPanelGitAction({
  projectId,
  worktreePath,
  flag,
  phase,
  run,
}: PanelGitAction): Promise<void> {
  const key = gitReviewPanelKey(projectId, worktreePath)
  const project = getProject(projectId)
  const panel = getGitReviewPanelState(key)
  // Nothing is awaited between this check and the patch below, so two quick presses can't both get
  // past it.
  if (!project || panel.actionPhase || BUSY_FLAGS.some((each) => panel[each])) return

  const { patch, clearActionPhase } = useGitReviewActionStore.getState()
  patch(key, { [flag]: true, actionPhase: phase ?? null })
  try {
    await run({
      project,
      location: worktreePath ? locationAtPath(project.location, worktreePath) : project.location,
    })
  } catch (error) {
    showGitError(error)
  } finally {
    patch(key, { [flag]: false })
    // Without a phase there is nothing to clear, because the first patch set it to null.
    if (phase) clearActionPhase(key, phase)
  }
}
