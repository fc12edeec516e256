import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import { threadHolds } from '../threads/holds.ts'
import type { WorkspaceView } from '../view/workspaceView.ts'

/**
 * Returns the threads whose agents keep running when a window starts, because they are shown somewhere or
 * belong to a running experiment.
 */
export function threadsToKeepRunning(view: WorkspaceView, experiments: readonly Experiment[]): Set<string> {
  const shown = view.kind === 'experiment' ? experiments.filter(({ id }) => id === view.experimentId) : []
  return new Set([
    ...candidateThreadIds(experiments.filter(({ status }) => status === 'running')),
    ...candidateThreadIds(shown),
    // Side chats and threads in their own windows aren't part of the view, so add them.
    ...threadHolds(),
    ...(view.kind === 'thread' ? view.panes : []),
  ])
}

export function candidateThreadIds(experiments: readonly Experiment[]): string[] {
  return experiments.flatMap(({ candidates }) => candidates.map(({ threadId }) => threadId))
}
