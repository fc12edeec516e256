/*
 * Brings the user to a thread, its review or one of its files. A thread that has its own window is
 * focused there, without being looked up. Otherwise `findThread` first makes sure that the thread
 * and its project are listed, asking the host if needed. If they can't be found, `open` rejects
 * before anything is opened, and the failure is reported.
 */
import { leavePage } from '../../frame/controls/leavePage.ts'
import { t } from '../../frame/text/t.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { isManagedRootHost } from '../../remote/catalog/managedHost.ts'
import { managedRootCatalogRead } from '../../remote/catalog/managedRootStatus.ts'
import { callHost } from '../../runtime/bridge.ts'
import { parseRemoteEntityId } from '../../runtime/values/remoteIds.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import { getProject, getThread } from '../../state/selectors/records.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'
import { probeHostThreadPresence } from '../../threads/actions/outcomes/probeHostThreadPresence.ts'
import type { OwnedRecord } from '../../threads/hostConnectionAdapter.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { openProjectFileInEditor } from '../../threads/actions/panels/openProjectFileInEditor.ts'
import { uncoverPanes } from '../layout/dismissSidePanel.ts'
import { dismissAll } from '../overlays/dismissAll.ts'
import type { ThreadTarget } from '../../contracts/shell/windows.ts'

/** Opens what a notification or another window asks for. Shows a toast if that fails. */
export function openNotificationTarget(threadId: string, target: ThreadTarget = { kind: 'thread' }): void {
  open(threadId, target).catch(reportCommandFailure)
}

async function open(threadId: string, target: ThreadTarget): Promise<void> {
  // Only a request for the thread itself goes to its own window. A review or a file of the same
  // thread is handled below.
  if (target.kind === 'thread' && useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)) {
    await callHost('focusThreadWindow', threadId)
    return
  }
  const { thread, project } = await findThread(threadId)
  if (target.kind === 'review') return openGitReview(project.id, thread.worktreePath)
  if (target.kind === 'file') {
    return openProjectFileInEditor(
      project,
      thread.worktreePath,
      thread.worktreeBranch,
      target.path,
      target.lineNumber,
    )
  }
  // These steps are handed over as a callback, so `leavePage` decides when they run.
  leavePage(() => {
    dismissAll()
    uncoverPanes()
    navigateToThread(threadId, { focusComposer: true, switchWorkspace: true })
  })
}

/** Asks the host for a thread that isn't listed here, because the list is loaded in pages. */
async function findThread(threadId: string) {
  // This is a function because the list can change during the awaits below, and each call must
  // read it anew.
  const listed = () => getThread(threadId)
  // A window that was opened by the notification has no list of threads yet, so wait for it.
  if (!listed() && isManagedRootHost()) await managedRootCatalogRead()
  const host = listed() ? undefined : hostAdapterFor(ownedThread(threadId))
  if (host) await probeHostThreadPresence(host, threadId)
  // The result of the probe isn't used. What counts is whether the thread is listed now.
  const thread = listed()
  const project = thread && getProject(thread.projectId)
  // A thread whose project isn't listed counts as missing too, because the caller relies on
  // getting both.
  if (!thread || !project) throw new Error(t('This thread no longer exists.'))
  return { thread, project }
}

function ownedThread(id: string): OwnedRecord {
  // If the id can't be parsed as a remote one, both names are undefined and the record holds only
  // `id`. For thread `t1` of the machine `desk`, it also holds `desk` and `t1`.
  const { desktopId: remoteServerId, remoteId } = parseRemoteEntityId(id, 'thread') ?? {}
  return { id, ...(remoteServerId && { remoteServerId, remoteId }) }
}
