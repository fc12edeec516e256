import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { setThreadGroupsOnHost } from '../../remote/catalog/intents.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { removePanes } from '../../state/view/viewPanes.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'

/**
 * Closes a pane. If a thread thereby leaves its group, its host must be told. Otherwise, the host's next list
 * would restore the group.
 */
export function closePaneCommand(paneId: string): void {
  const { view, threads, closePane } = useAppStore.getState()
  // The threads of an experiment always stay in one group, so only remove the pane.
  if (view.kind === 'thread' && view.activeGroupId && getExperimentById(view.activeGroupId)) {
    useAppStore.setState({ view: removePanes(view, [paneId]) })
    return
  }
  closePane(paneId)
  const now = threadsById(useAppStore.getState().threads)
  const left = threads.filter(({ id, groupId }) => groupId && !now.get(id)?.groupId)
  setThreadGroupsOnHost(
    left.map(({ id }) => ({ threadId: id })),
    reportUnlessKept,
  )
}

/**
 * Ignores the host's refusal to take a thread out of an experiment. The pane is closed anyway, and a browser
 * may not know that the thread belongs to an experiment.
 */
function reportUnlessKept(error: unknown): void {
  if (error instanceof RemoteRequestError && error.code === 'experiment_owned') return
  reportCommandFailure(error)
}
