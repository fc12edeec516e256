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

/** Watches a terminal wherever it runs. Name its paired host when you know it: a shell has none before its start. */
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

/** None for a terminal of a desktop window's own back end. */
export function pairedTerminalOwner(terminalId: string, ownerKey?: string): RemoteOwnerRef | undefined {
  const host = getRouteHost()
  const knownKey = ownerKey ?? shellOwnerOf(terminalId)
  const threadOwner = knownKey ? undefined : host?.resolveThreadOwner(terminalId)
  const desktopId = knownKey ?? host?.resolveDesktopOwner()
  return threadOwner ?? (desktopId ? { desktopId, remoteId: terminalId } : undefined)
}

/** Over the loopback socket while there is one, else by the events of the bridge. */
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
