import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { useAppStore } from '../../state/app/store.ts'
import { prDetailsKey } from '../../state/git/prKeys.ts'
import { pullAndRefreshStatus } from '../gitSync.ts'

const pending = new Map<string, Promise<void>>()
const lastOfProject = new Map<string, Promise<void>>()

/**
 * Pulls the branch into which a pull request was merged, so that the local copy contains the merge. Pulls of
 * the same project run one after another. Never fails.
 */
export function queuePrMergeBaseSync(
  projectId: string,
  { number, baseBranch }: Pick<PrSummary, 'number' | 'baseBranch'>,
): Promise<void> {
  const key = prDetailsKey(projectId, number)
  const known = pending.get(key)
  if (known) return known

  const sync: Promise<void> = Promise.resolve(lastOfProject.get(projectId)).then(async () => {
    const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
    if (project) await pullAndRefreshStatus(project.location, baseBranch, projectId)
    pending.delete(key)
    if (lastOfProject.get(projectId) === sync) lastOfProject.delete(projectId)
  })
  pending.set(key, sync)
  lastOfProject.set(projectId, sync)
  return sync
}
