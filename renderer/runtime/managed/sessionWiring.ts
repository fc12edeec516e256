/*
 * Builds the callbacks through which a session's socket reaches the rest of the window. Events go
 * to the window's separate consumers and then to the transport, while other server frames go to
 * agent vision or the terminal. In the other direction, the callbacks supply the watched threads
 * and hand the socket's send function to those two features. The preflight stores what the host
 * supports under the endpoint, where the later check looks it up.
 */
import { hasCatalogSyncOwners } from '../catalogSync/owners.ts'
import { RemoteHostClient } from '../client/remoteHostClient.ts'
import {
  loopbackDeclaresBoundedCatalogChanges,
  noteLoopbackBoundedCatalogChanges,
  supportsBoundedCatalogChanges,
} from '../connections/hostFlags.ts'
import { useDroppedRuntimeInterestsStore } from '../droppedRuntimeInterests.ts'
import { remoteHttpBridgeFetch } from '../httpBridge/remoteHttpBridgeFetch.ts'
import { noteThreadCommandEvent } from '../incomingThreadCommands.ts'
import {
  isManagedHostEventInterest,
  MANAGED_EVENT_INTEREST_WIRE,
  noteRendererEventInterestWireCoverage,
  snapshotRendererEventInterests,
  subscribeRendererEventInterests,
} from '../interests.ts'
import { noteOwnHostSeen } from '../connections/seenNow.ts'
import { noteScheduleEvent } from '../scheduleNews.ts'
import { deliverAgentVisionFrame, setAgentVisionSender } from '../sockets/agentVision.ts'
import { notifyCatalogChangeNotice } from './loopbackHost.ts'
import type { ManagedIpcTransport } from './ManagedIpcTransport.ts'
import type { ManagedLoopbackSessionDeps } from './ManagedLoopbackSession.ts'
import { HostSocketFrameSchema } from '../../contracts/wire/frames.ts'
import {
  handleRemoteTerminalServerMessage,
  managedTerminalFeedId,
  noteTerminalEvent,
  setRemoteTerminalSocketSender,
} from '../../terminal/feed/terminalFeeds.ts'
import { noteEndedOperation } from '../client/endedOperations.ts'
import { noteCleanupEvent } from '../../terminal/shell/reportCleanupFailure.ts'
import { noteGitEvent } from '../../git/actions/noteGitEvent.ts'
import { noteDamagedData } from '../../remote/connect/noteDamagedData.ts'
import { noteStalledHistory } from '../../threads/history/noteStalledHistory.ts'

/**
 * Connects a session's socket with the rest of the window: reports the watched threads to the host, and
 * passes each frame to its consumers.
 */
export function wireSessionToWindow(transport: ManagedIpcTransport, endpoint: string) {
  return {
    endpoint,
    // Filtering keeps the order of the snapshot. The order matters because the socket reports
    // threads from the front of the list up to its limit.
    readItemInterests: () =>
      snapshotRendererEventInterests().runtimeThreadIds.filter(isManagedHostEventInterest),
    subscribeItemInterests: subscribeRendererEventInterests,
    // The count is the current number of threads over the limit, not a running total: 3 means
    // three are left out now, and 0 clears the notice.
    onItemInterestsTruncated: (count) =>
      useDroppedRuntimeInterestsStore
        .getState()
        .setDroppedRuntimeThreadCount(count, MANAGED_EVENT_INTEREST_WIRE),
    onItemInterestsApplied: (threadIds) => noteRendererEventInterestWireCoverage(threadIds),

    dispatch(event, sequence, space) {
      noteThreadCommandEvent(event)
      notifyCatalogChangeNotice(event.type)
      noteScheduleEvent(event)
      noteTerminalEvent(managedTerminalFeedId, event)
      noteCleanupEvent(event)
      noteGitEvent(event)
      noteStalledHistory(event)
      noteDamagedData(event)
      noteEndedOperation(event)
      transport.dispatchSequencedEvent(event, sequence, space)
      // Only numbers from the 'loopback' space count as progress on this host. Comparing with
      // undefined lets sequence 0 through: 0 is noted as { seq: 0 }, while an event without a
      // number is skipped.
      if (sequence !== undefined && space === 'loopback') noteOwnHostSeen({ seq: sequence })
    },
    // The epoch is recorded only here. The events that follow report just their sequence.
    onReady: ({ seq, epoch }) => noteOwnHostSeen({ seq, epoch }),
    requestRebuild: (threadIds) => transport.rebuildSubscribedState(threadIds),
    // Reaches the same subscribers as a 'resync-required' event from the host would.
    onResyncRequired: () => notifyCatalogChangeNotice('resync-required'),

    onTerminalReady(send) {
      setAgentVisionSender(undefined, send)
      setRemoteTerminalSocketSender(managedTerminalFeedId, send, { cursorSyncVersion: 2 })
    },
    // Undoes both registrations of onTerminalReady, so that neither feature keeps the send
    // function of a dropped socket. It can also run for a socket that never opened.
    onTerminalLost() {
      setAgentVisionSender(undefined, undefined)
      setRemoteTerminalSocketSender(managedTerminalFeedId, null)
    },
    // Agent vision sees the frame first, and a frame that it accepts never reaches the terminal.
    onServerFrame(frame) {
      if (deliverAgentVisionFrame(undefined, frame)) return
      // A frame that doesn't match the schema leaves `checked` undefined and is ignored without an
      // error.
      const { data: checked } = HostSocketFrameSchema.safeParse(frame)
      if (checked) handleRemoteTerminalServerMessage(managedTerminalFeedId, checked)
    },

    // Needs both an owner of catalog sync in this window and a host noted as supporting it. The
    // socket asks when it opens, so the preflight has to finish before that to have an effect.
    declaresBoundedCatalogChanges: () =>
      hasCatalogSyncOwners() && loopbackDeclaresBoundedCatalogChanges(endpoint),
    // Uses only the given access token, since this client gets no token lifecycle to renew it. If
    // the request fails, the error reaches the caller and the flag noted earlier stays as it was.
    async preflightBoundedCatalogChanges(base, accessToken, timeoutMs, signal) {
      const client = new RemoteHostClient(base, accessToken, remoteHttpBridgeFetch)
      const descriptor = await client.environment({ timeoutMs, signal })
      noteLoopbackBoundedCatalogChanges(endpoint, supportsBoundedCatalogChanges(descriptor))
    },
  } satisfies Partial<ManagedLoopbackSessionDeps>
}
