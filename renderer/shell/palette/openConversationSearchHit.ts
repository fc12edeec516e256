/*
 * Takes the user from a message found by the search to its thread, and remembers the message as
 * the match target so that the pane can show it. The target goes into its store first, then the
 * thread is checked on its host if needed, then the navigation starts. The code waits for the host
 * in between, so it checks afterwards that the user hasn't gone elsewhere. Once the thread opens,
 * subscriptions watch for the moment when the target must be forgotten.
 */
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { subscribeManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { beginThreadNavigation, navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'
import { probeHostThreadPresence } from '../../threads/actions/outcomes/probeHostThreadPresence.ts'
import {
  clearSearchMatchTarget,
  isSearchMatchTargetCurrent,
  type SearchMatchTarget,
  useSearchMatchTargetStore,
} from '../find/useSearchMatchTargetStore.ts'
import type { ConversationSearchHit } from './paletteResults.ts'

/**
 * Opens the thread of a search result, even if this client hasn't loaded it. The thread's pane then shows the
 * result. Never rejects.
 */
export async function openConversationSearchHit(hit: ConversationSearchHit, rawQuery = ''): Promise<void> {
  const { source, itemId } = hit
  // A thread of a paired host has two ids: the one this client uses, which includes the connection
  // key, and the host's own, kept in `remoteId`.
  const owner =
    source.kind === 'managed'
      ? { id: hit.threadId }
      : {
          id: remoteThreadId(source.connectionKey, hit.threadId),
          remoteServerId: source.connectionKey,
          remoteId: hit.threadId,
        }
  const query = rawQuery.trim()
  // An empty query is left out, so the target then has no `query` property. Later checks compare
  // this very object, so don't copy it.
  const target: SearchMatchTarget = { threadId: owner.id, itemId, source, ...(query && { query }) }
  useSearchMatchTargetStore.setState({ target })
  const adapter = isSearchMatchTargetCurrent(target) ? hostAdapterFor(owner) : undefined
  if (!adapter) return giveUp(target)

  const isLatest = beginThreadNavigation()
  // Taken before the wait. `view` is compared by reference afterwards, so any new view object
  // counts as a move.
  const before = useAppStore.getState()
  // A thread that is already loaded skips the request to the host, and the navigation then starts
  // without a wait.
  if (!threadsById(before.threads).has(owner.id)) {
    const presence = await probeHostThreadPresence(adapter, owner.id)
    const { view, pendingActiveThreadId } = useAppStore.getState()
    const hasMoved =
      !isLatest() || view !== before.view || pendingActiveThreadId !== before.pendingActiveThreadId
    // If the user has moved on, the target is dropped without a message. The warning is only for a
    // user who still waits for this result.
    if (hasMoved || !isSearchMatchTargetCurrent(target)) return clearSearchMatchTarget(target)
    if (presence !== 'present') return giveUp(target)
  }
  navigateToThread(owner.id, {
    focusComposer: false,
    switchWorkspace: true,
    reopenRuntime: false,
    standalone: true,
  })
  keepWhileMeaningful(target)
}

function giveUp(target: SearchMatchTarget): void {
  clearSearchMatchTarget(target)
  toast.warning(t('The message is no longer in this thread.'))
}

/**
 * Forgets the opened search result when the user moves on. Otherwise, a later visit to the thread would
 * scroll to it.
 */
function keepWhileMeaningful(target: SearchMatchTarget): void {
  const { threadId } = target
  const checkSource = () => {
    if (!isSearchMatchTargetCurrent(target)) clearSearchMatchTarget(target)
  }
  const ends = [
    useAppStore.subscribe(({ view, threads, pendingActiveThreadId: pending }, before) => {
      // A change of view isn't leaving while the thread stays in a pane. With the thread `a`,
      // going from panes `[a, b]` to `[a]` keeps the target, but going to `[b]` or to another kind
      // of view clears it.
      const hasLeft = view !== before.view && !(view.kind === 'thread' && view.panes.includes(threadId))
      // A pending switch to another thread counts as leaving even before the view changes. So does
      // the removal of the thread from the store.
      if (hasLeft || (pending && pending !== threadId) || !threadsById(threads).has(threadId))
        clearSearchMatchTarget(target)
    }),
    subscribeManagedLoopbackHost(checkSource),
    useRemoteServersStore.subscribe(checkSource),
    useSearchMatchTargetStore.subscribe((state) => {
      // As soon as the store holds another target or none, all the subscriptions end, this one
      // included. Without this, each opened result would leave its listeners behind.
      if (state.target !== target) for (const end of ends) end()
    }),
  ]
}
