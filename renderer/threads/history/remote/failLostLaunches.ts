import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { readBridge } from '../../../runtime/bridge.ts'
import { hostUnreachableError } from '../../../runtime/client/errors.ts'
import { hasDesktopPreload } from '../../../runtime/hostObjects.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  markHostThreadCreationFailed,
  pendingHostThreadCreation,
} from '../../../state/threads/hostThreadCreation.ts'
import { pendingGuiLaunches } from '../../../state/threads/pendingLaunches.ts'
import { showThreadStatus } from '../../actions/messages/showThreadStatus.ts'
import { probeHostThreadPresence } from '../../actions/outcomes/probeHostThreadPresence.ts'
import { readLiveAttempts } from '../../submissions/attempts.ts'
import { findOutWhetherArrived } from '../../submissions/findOutWhetherArrived.ts'
import { restoreLostLaunch } from '../../submissions/restoreLostLaunch.ts'
import { removeDeliveredSubmission } from '../../submissions/send.ts'
import {
  isPendingLaunchSubmission,
  launchedThreadId,
  mayHaveReachedHost,
  submissionTarget,
} from '../../submissions/submissionRecord.ts'
import {
  listClientSubmissions,
  readClientSubmission,
  setClientSubmissionState,
} from '../../submissions/submissions.ts'
import { clearStaleClientDraftWindows, isSoleClientDraftWindow } from '../../submissions/windows.ts'
import { failAllMessages } from '../unconfirmedMessages.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'

/**
 * Call when a host is connected again. Fails new threads whose first message never reached the host,
 * because they would seem to be working forever. A message that came from a draft returns to that
 * draft. Runs in the background.
 */
export function failLostLaunches(connectionKey: string): void {
  for (const thread of useAppStore.getState().threads) {
    if (thread.remoteServerId === connectionKey && isInDoubt(thread)) ignoreFailure(failWhenLost(thread))
  }
  ignoreFailure(giveBackForgottenLaunches(connectionKey))
}

/**
 * Handles threads that were being created when the page was reloaded, because this window no longer tracks
 * them. Does nothing while another window is open that may still be creating them. Without a key, handles those
 * of the desktop's own host.
 */
export async function giveBackForgottenLaunches(connectionKey?: string): Promise<void> {
  await clearStaleClientDraftWindows()
  // Other desktop windows leave it to the main window to create threads.
  const isDesktopMain = hasDesktopPreload() && readBridge()?.windowKind === 'main'
  if (!isDesktopMain && !isSoleClientDraftWindow()) return
  const isAwaited = await readLiveAttempts()
  for (const record of await listClientSubmissions()) {
    const isForgotten =
      isPendingLaunchSubmission(record) && !pendingHostThreadCreation(launchedThreadId(record))
    const isOfHost = submissionTarget(record)?.remoteServerId === connectionKey
    const hasArrived = isForgotten && isOfHost ? await findOutWhetherArrived(record) : undefined
    if (hasArrived === undefined) continue
    // The quick composer waits for the outcome, and then clears or restores its draft itself.
    if (isAwaited(record))
      await setClientSubmissionState(record.id, hasArrived ? 'accepted' : 'failed', { isCertain: true })
    // The message has arrived, so delete its stored copy now. If the thread were deleted later, the copy
    // would look like a message that never arrived.
    else if (hasArrived) await removeDeliveredSubmission(record)
    else await restoreLostLaunch(record)
  }
}

/**
 * Whether this window has stopped trying to create the thread on its host, without knowing whether the host
 * has created it.
 */
function isInDoubt({ id }: Thread): boolean {
  const { metadataCreationUncertain, replay } = pendingHostThreadCreation(id) ?? {}
  const { pendingByThreadId } = useAppStore.getState()
  const isAtWork = pendingGuiLaunches(pendingByThreadId, id).length > 0
  return (metadataCreationUncertain === true || replay !== undefined) && !isAtWork
}

async function failWhenLost(thread: Thread): Promise<void> {
  const { id: threadId } = thread
  const host = hostAdapterFor(thread)
  if (!host || (await probeHostThreadPresence(host, threadId)) !== 'absent' || !isInDoubt(thread)) return
  const record = await readClientSubmission(thread.remoteId ?? threadId).catch(() => undefined)
  if (record && mayHaveReachedHost(record)) {
    if ((await findOutWhetherArrived(record)) === false) await restoreLostLaunch(record)
    return
  }
  markHostThreadCreationFailed(threadId, { metadataCreated: false })
  failAllMessages(threadId)
  const errorMessage = translateErrorMessage(hostUnreachableError())
  showThreadStatus(threadId, {
    status: 'error',
    attention: 'error',
    errorMessage,
    forceCloseActiveTurn: true,
  })
}
