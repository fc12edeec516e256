import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import { threadHolds } from '../threads/holds.ts'
import type { WorkspaceView } from '../view/workspaceView.ts'

/** The threads whose agents go on although their window was closed: somebody still looks at them, or will. */
export function threadsToKeepRunning(view: WorkspaceView, experiments: readonly Experiment[]): Set<string> {
  const shown = view.kind === 'experiment' ? experiments.filter(({ id }) => id === view.experimentId) : []
  return new Set([
    ...candidateThreadIds(experiments.filter(({ status }) => status === 'running')),
    ...candidateThreadIds(shown),
    // Side chats and threads in windows of their own are not in the view.
    ...threadHolds(),
    ...(view.kind === 'thread' ? view.panes : []),
  ])
}

export function candidateThreadIds(experiments: readonly Experiment[]): string[] {
  return experiments.flatMap(({ candidates }) => candidates.map(({ threadId }) => threadId))
}
