import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { SideChatEntry, WindowPanelStateMessage } from '../../contracts/shell/sideChat.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { subscribeManagedRootCatalogStatus } from '../../remote/catalog/managedRootStatus.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { type Seen, seenNow } from '../../runtime/connections/seenNow.ts'
import { replaceSideChatThreadIds } from '../../state/app/sideChats.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { selectPendingThreadLaunch } from '../../state/selectors/threads.ts'
import {
  setSideChatPanelEntries,
  useSideChatPanelStore,
} from '../../thread-pane/side-chat/useSideChatPanelStore.ts'
import { deleteThreadCommand } from '../../threads/actions/removal/deleteThreadCommand.ts'

/**
 * The threads of closed side chats, which must be deleted. A thread that isn't listed yet, or whose host is
 * offline, is deleted later.
 */
const disposedThreads = new Map<string, Seen>()
const sourcesInQuestion = new Set<string>()

/**
 * Applies the desktop shell's message about the side chats and their windows. `hasPanel` is true in the main
 * window, because only that has a panel for side chats.
 */
export function applyWindowPanelState(message: WindowPanelStateMessage, hasPanel: boolean): void {
  const { composerInput, panel, disposing = [], closedThreadId } = message
  if (composerInput) {
    const { composerId, text } = composerInput
    useComposerInputInboxStore
      .getState()
      .enqueue(composerId, [{ kind: 'text', content: text, selection: true }])
    useAppStore.getState().requestComposerFocus(composerId)
  }
  replaceSideChatThreadIds([...message.threadIds, ...message.hiddenThreadIds])
  if (!hasPanel) return
  if (panel !== undefined) setSideChatPanelEntries(panel, message.panels, message.detachedIds)
  const seen = seenNow()
  for (const { existingThreadId } of disposing)
    if (existingThreadId && !disposedThreads.has(existingThreadId))
      disposedThreads.set(existingThreadId, seen)
  if (closedThreadId && !disposing.some(({ id }) => id === closedThreadId))
    disposedThreads.set(closedThreadId, seen)
  catchUp()
}

/**
 * Whenever a host comes online, deletes the threads of closed side chats, and closes the side chats whose
 * main thread was removed. Also does the latter when a main thread disappears from the list. Returns a
 * function that stops this.
 */
export function watchSideChatSources(): () => void {
  const stops = [
    subscribeManagedRootCatalogStatus(catchUp),
    useRemoteServersStore.subscribe(({ runtime }, before) => {
      const isBack = (key: string) =>
        runtime[key]?.status === 'online' && before.runtime[key]?.status !== 'online'
      if (runtime !== before.runtime && Object.keys(runtime).some(isBack)) catchUp()
    }),
    useAppStore.subscribe(({ threads }, before) => {
      if (threads === before.threads) return
      const hasLeft = (id: string) => threadsById(before.threads).has(id) && !threadsById(threads).has(id)
      if (Object.keys(useSideChatPanelStore.getState().entries).some(hasLeft)) reconcileSideChatPanels()
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

function catchUp(): void {
  for (const [threadId, seen] of disposedThreads) {
    const thread = threadsById(useAppStore.getState().threads).get(threadId)
    if (thread) deleteThreadCommand(thread, seen)
  }
  reconcileSideChatPanels()
}

/**
 * Closes the side chats whose main thread no longer exists. Asks the thread's host, because this window's
 * list of threads may be incomplete.
 */
function reconcileSideChatPanels(): void {
  const state = useAppStore.getState()
  for (const { source } of Object.values(useSideChatPanelStore.getState().entries)) {
    const isStarting =
      selectPendingThreadLaunch(state, source.id).prompt !== undefined ||
      threadsById(state.threads).get(source.id)?.status === 'launching'
    if (isStarting || sourcesInQuestion.has(source.id)) continue
    sourcesInQuestion.add(source.id)
    ignoreFailure(closeIfGone(source).finally(() => sourcesInQuestion.delete(source.id)))
  }
}

async function closeIfGone(source: SideChatEntry['source']): Promise<void> {
  const host = hostAdapterFor(source)
  if (!host) return
  const { existingThreadIds } = await host.withClient((client) =>
    client.boundedCatalogMembership({ threadIds: [host.hostId], projectIds: [] }),
  )
  if (host.isCurrent() && !existingThreadIds.includes(host.hostId))
    await readBridge()?.closeSideChatPanel?.(source.id)
}
