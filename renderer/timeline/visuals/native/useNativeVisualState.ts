/*
 * Gives a component the saved view state of one native visual, together with a function that
 * changes it. The thread in view is first translated into the host's desktop id and thread id.
 * These, the item, the ordinal and the visual's source make up the key of an entry in a shared
 * store. Users of the same key therefore see each other's changes, and defaults stand in while the
 * store has no entry.
 */
import { useEffect, useMemo } from 'react'
import { findRemoteServer } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { getManagedAuthority } from '../../../runtime/managed/authority.ts'
import { useThread } from '../../../state/selectors/records.ts'
import { useVisualUiViewStateStore, visualViewStateKey } from '../useVisualUiViewStateStore.ts'
import type { VisualUiViewState } from '../visualViewState.ts'

/** `ordinal` is the number of the native visual in its message. */
export type VisualPlace = { threadId: string; itemId: string; ordinal: number }

/** What the user has changed in a visual. Stored under the host's ids, which are the same in every window. */
export function useNativeVisualState(
  { threadId: viewThreadId, itemId, ordinal }: VisualPlace,
  source: string,
) {
  // An unknown thread counts as a local one: both ids are undefined, so the host comes from the
  // managed authority and the thread id stays as given.
  const { remoteServerId, remoteId } = useThread(viewThreadId) ?? {}
  const hostId = remoteServers((state) =>
    remoteServerId
      ? findRemoteServer(state, remoteServerId)?.desktopId
      : getManagedAuthority()?.ref.hostDesktopId,
  )
  const threadId = remoteId ?? viewThreadId
  const key = useMemo(
    () => visualViewStateKey(hostId, threadId, itemId, ordinal, source),
    [hostId, threadId, itemId, ordinal, source],
  )
  useEffect(() => useVisualUiViewStateStore.getState().touch(key), [key])

  const stored = useVisualUiViewStateStore((state) => state.entries.get(key))
  const entry: VisualUiViewState = stored ?? {
    hostId,
    threadId,
    inputs: [],
    zoom: 100,
    checked: [],
    tabs: [],
    charts: [],
    tables: [],
  }
  // The merge is shallow: `{ zoom: 120 }` keeps the other fields, but a patch with `inputs` must
  // hold the whole list. The first change also stores the defaults.
  const change = (patch: Partial<VisualUiViewState>) =>
    useVisualUiViewStateStore.getState().put(key, { ...entry, ...patch })
  return [entry, change] as const
}
