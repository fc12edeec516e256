import { readBridge } from '../../runtime/bridge.ts'
import { retainRendererEventInterest } from '../../runtime/interests.ts'
import { getRouteHost } from '../../runtime/routing/routeHost.ts'
import { shellOwnerOf } from '../../runtime/routing/shellOwners.ts'
import type { RemoteOwnerRef } from '../../runtime/values/remoteIds.ts'
import { useShellTabStore } from '../shell/useShellTabStore.ts'
import {
  followManagedLoopbackTerminalLeg,
  isManagedLoopbackTerminalLegActive,
  managedTerminalFeedId,
  watchRemoteTerminal,
} from './terminalFeeds.ts'
import type { TerminalFeedCallbacks } from './TerminalWatchFeed.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'

/**
 * Watches a terminal on any host. Pass the key of the paired host if known, because it can't be looked up for
 * a shell that hasn't started yet.
 */
export function watchRoutedTerminal(
  terminalId: string,
  watcher: TerminalFeedCallbacks,
  ownerKey?: string,
): () => void {
  const callbacks = {
    ...watcher,
    onOutput(data: string) {
      if (terminalId.startsWith('shell:')) useShellTabStore.getState().noteShellOutput(terminalId)
      watcher.onOutput?.(data)
    },
  }
  const owner = pairedTerminalOwner(terminalId, ownerKey)
  return owner
    ? watchRemoteTerminal(owner.desktopId, owner.remoteId, callbacks)
    : watchOwnTerminal(terminalId, callbacks)
}

/** Returns the paired host of a terminal. Undefined if the terminal runs on the desktop window's own host. */
export function pairedTerminalOwner(terminalId: string, ownerKey?: string): RemoteOwnerRef | undefined {
  const host = getRouteHost()
  const knownKey = ownerKey ?? shellOwnerOf(terminalId)
  const threadOwner = knownKey ? undefined : host?.resolveThreadOwner(terminalId)
  const desktopId = knownKey ?? host?.resolveDesktopOwner()
  return threadOwner ?? (desktopId ? { desktopId, remoteId: terminalId } : undefined)
}

/**
 * Receives the output of a terminal on this window's own host: over a socket if there is one, and otherwise
 * through the desktop app.
 */
function watchOwnTerminal(terminalId: string, callbacks: TerminalFeedCallbacks): () => void {
  const interest = retainRendererEventInterest('terminal', terminalId)
  const stopListening = readBridge()?.onSupervisorEvent?.((event) => {
    if (!isRecord(event) || event.threadId !== terminalId) return
    if (event.type === 'thread-scrollback-resync') callbacks.onResync?.()
    if (isManagedLoopbackTerminalLegActive()) return
    if (event.type === 'thread-output') callbacks.onOutput?.(String(event.data))
    else if (event.type === 'thread-reset') callbacks.onReset?.()
    else if (event.type === 'thread-exited')
      callbacks.onExited?.(typeof event.exitCode === 'number' ? event.exitCode : null)
  })
  let stopWatching: (() => void) | undefined
  const followLeg = () => {
    stopWatching?.()
    stopWatching = isManagedLoopbackTerminalLegActive()
      ? watchRemoteTerminal(managedTerminalFeedId, terminalId, callbacks)
      : undefined
  }
  const stopFollowing = followManagedLoopbackTerminalLeg(followLeg)
  followLeg()
  return () => {
    stopFollowing()
    stopWatching?.()
    stopListening?.()
    interest.release()
  }
}
