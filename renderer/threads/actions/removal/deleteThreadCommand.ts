import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { callHost, readBridge } from '../../../runtime/bridge.ts'
import type { Seen } from '../../../runtime/connections/seenNow.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  clearPendingHostThreadCreation,
  pendingHostThreadCreation,
  registerHostThreadRemoval,
} from '../../../state/threads/hostThreadCreation.ts'
import { ports } from '../../ports.ts'
import { withHostThreadCommand } from '../catalog/withHostThreadCommand.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { closeThreadWindow } from '../navigation/routeWindowNavigation.ts'
import { termsAsSeen } from './confirmStoppingAgents.ts'
import { forgetThreadVisuals } from '../../../remote/rows/forgetRows.ts'

/** Deletes a thread, given as the user saw it, and shows an error if its host refuses. */
export function deleteThreadCommand(thread: Thread, seen: Seen): void {
  ignoreFailure(removeThread(thread, seen))
}

/** Resolves once the thread is deleted for good, also from this window's own database. */
export async function deleteThreadAndWait(thread: Thread, seen: Seen): Promise<void> {
  const owner = await removeThread(thread, seen)
  if (owner === 'this window') await callHost('dbDeleteThread', thread.id)
}

async function removeThread(thread: Thread, seen: Seen): Promise<'a host' | 'this window' | 'nobody yet'> {
  const { deleteThread, archiveThread } = useAppStore.getState()
  if (isUnknownToHost(thread)) {
    deleteThread(thread.id)
    return 'nobody yet'
  }
  const wasProvisioning = isProvisioning(thread)
  // A pending launch waits for the result: it stops if the thread is deleted, and continues if
  // the host keeps the thread.
  const settleRemoval = wasProvisioning ? registerHostThreadRemoval(thread.id) : () => undefined
  const deletedOnHost = new Promise<boolean>((resolve, reject) => {
    const isSent = withHostThreadCommand(
      thread,
      (threadId) => ({ kind: 'delete', threadId, ...termsAsSeen([thread], seen) }),
      // Hides the thread at once. Its row is removed when the host's list no longer has it.
      () => archiveThread(thread.id),
      { onSuccess: () => resolve(true), onFailure: reject },
    )
    if (!isSent) resolve(false)
  })
  const wasOnHost = await deletedOnHost.catch((error: unknown) => {
    settleRemoval(false)
    throw error
  })

  if (wasOnHost) {
    if (wasProvisioning) ports.owningHostAdapter(thread)?.removeConfirmedThreads([thread.id])
  } else {
    deleteThread(thread.id)
  }
  settleRemoval(true)
  forgetRemovedThread(thread)
  if (wasOnHost) return 'a host'
  ignoreFailure(callHost('closeThread', { threadId: thread.id })) // A remaining agent ends with its host.
  return 'this window'
}

/** Closes what was open for a deleted thread. */
export function forgetRemovedThread(thread: Thread): void {
  forgetThreadVisuals(thread)
  clearPendingHostThreadCreation(thread.id)
  const closed = readBridge()?.closeSideChatPanel?.(thread.id)
  ignoreFailure(closed?.catch(reportCommandFailure))
  closeThreadWindow(thread.id)
}

export function isProvisioning({ id }: Thread): boolean {
  return useAppStore.getState().provisioningWorktreeThreadIds[id] === true
}

/** Whether the thread exists only in this window, which is possible while its worktree is being created. */
export function isUnknownToHost(thread: Thread): boolean {
  if (!isProvisioning(thread)) return false
  const creation = pendingHostThreadCreation(thread.id)
  if (!ports.owningHostAdapter(thread)) return true
  return creation !== undefined && !creation.metadataCreated && !creation.metadataCreationUncertain
}
