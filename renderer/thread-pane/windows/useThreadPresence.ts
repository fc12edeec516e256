/*
 * Tracks whether a thread is in the app store, and opens it through its host if it isn't.
 * Conditions are reduced to one flag, `isDue`, and an effect makes an attempt when it turns true.
 * A failure is kept and blocks further attempts until `retry` clears it.
 */
import { useEffect, useState } from 'react'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { hostAdapterFor, hostAdapterForConnection } from '../../remote/adapters/hostAdapterFor.ts'
import { useManagedRootCatalogStatus } from '../../remote/catalog/managedRootStatus.ts'
import { openRemoteThread } from '../../threads/history/remote/openRemoteThread.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { probeHostThreadPresence } from '../../threads/actions/outcomes/probeHostThreadPresence.ts'

/**
 * Fetches a thread that this window should show but may not have yet, as soon as its host can be reached.
 * Pass `attachRemote` to also open a thread of another host that this window already lists, because it gets
 * no live updates otherwise.
 */
export function useThreadPresence(
  threadId: string,
  remoteServerId: string | undefined,
  notFound: string,
  { attachRemote = false } = {},
) {
  const present = useAppStore(({ threads }) => threadsById(threads).has(threadId))
  const isOnline = useRemoteServersStore(({ runtime }) => runtime[remoteServerId ?? '']?.status === 'online')
  const isListed = useManagedRootCatalogStatus().status === 'ready'
  const [failure, setFailure] = useState<string>()
  // With `attachRemote` this stays true for a remote thread even once it is present. A server that
  // goes offline and comes back therefore turns `isDue` off and on, and the thread is opened
  // again.
  const isWanted = !present || (attachRemote && remoteServerId !== undefined)
  const isDue = isWanted && failure === undefined && (remoteServerId ? isOnline : isListed)

  useEffect(() => {
    if (!isDue) return
    // Keeps a late answer for an earlier thread or attempt from setting the failure of the current
    // one.
    let isCurrent = true
    const fail = (text: string) => isCurrent && setFailure(text)
    openThread(threadId, remoteServerId).then(
      (isOpen) => isOpen || fail(notFound),
      (error: unknown) => fail(translateErrorMessage(error)),
    )
    return () => {
      isCurrent = false
    }
  }, [isDue, threadId, remoteServerId, notFound])

  // `present` comes from the store and not from the attempt, so an error can exist beside a thread
  // that is listed.
  return { present, error: failure, retry: () => setFailure(undefined) }
}

/**
 * Resolves to false if the host doesn't have the thread, which the caller reports as `notFound`.
 * Rejections carry other errors.
 */
async function openThread(threadId: string, remoteServerId: string | undefined): Promise<boolean> {
  if (remoteServerId) {
    // The host may know the thread by another id. Without an adapter for the connection, the id is
    // used as it is.
    const hostId = hostAdapterForConnection(remoteServerId)?.hostThreadId(threadId) ?? threadId
    return openRemoteThread(remoteServerId, hostId, { focus: false, quiet: true })
  }
  const host = hostAdapterFor({ id: threadId })
  return host !== undefined && (await probeHostThreadPresence(host, threadId)) === 'present'
}
