import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { setThreadGroupsOnHost } from '../../remote/catalog/intents.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { removePanes } from '../../state/view/viewPanes.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'

/** Closes a pane. A thread that leaves its group with that must do so on its host too, whose next list has it back else. */
export function closePaneCommand(paneId: string): void {
  const { view, threads, closePane } = useAppStore.getState()
  // Candidates belong together, whoever looks at them.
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

/** A host keeps an experiment's candidates together, of which a browser knows nothing. The pane is closed either way. */
function reportUnlessKept(error: unknown): void {
  if (error instanceof RemoteRequestError && error.code === 'experiment_owned') return
  reportCommandFailure(error)
}
