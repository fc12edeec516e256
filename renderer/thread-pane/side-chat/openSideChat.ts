import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { callHost, isSideChatOrThreadWindow, readBridge } from '../../runtime/bridge.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { isSideChatThread } from '../../state/app/sideChats.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import type { SideChatDraft, SideChatEntry } from '../../contracts/shell/sideChat.ts'
import { t } from '../../frame/text/t.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { useSideChatPanelStore } from './useSideChatPanelStore.ts'

interface SideChatOptions {
  /**
   * Id of the stored message that opens the side chat. The panel or window that sends the message records
   * under this id whether the host accepted it.
   */
  clientSubmissionId?: string
  autoStart?: boolean
  unsent?: SideChatDraft
}

/** Side chats need a desktop window, and a thread that isn't a side chat itself. */
const hasSideChat = (threadId: string): boolean =>
  readBridge()?.openSideChatPanel !== undefined && !isSideChatThread(threadId)

export const canOpenSideChat = (threadId: string, presentationMode: Thread['presentationMode']): boolean =>
  presentationMode === 'gui' && hasSideChat(threadId)

/** Shows a thread's side chat, or starts an empty one for the user to write in. */
export async function revealSideChat(threadId: string, { takesFocus = true } = {}): Promise<boolean> {
  const entry = sideChatOf(threadId)
  if (!entry || !hasSideChat(threadId)) return openSideChat(threadId)
  if (needsWindow(entry)) {
    await callHost('openSideChatWindow', { ...entry, autoStart: false })
    return true
  }
  await showInPanel(entry)
  // If the side chat has no thread yet, its composer takes the focus itself.
  if (takesFocus && entry.existingThreadId)
    useAppStore.getState().requestComposerFocus(entry.existingThreadId)
  return true
}

const starting = new Map<string, Promise<boolean>>()

/** Starts a side chat. Returns false without doing anything if the thread is already starting one. */
export async function openSideChat(
  threadId: string,
  prompt = '',
  segments?: readonly PromptSegment[],
  options: SideChatOptions = {},
): Promise<boolean> {
  if (starting.has(threadId)) return false
  const start = startSideChat(threadId, prompt, segments, options)
  starting.set(threadId, start)
  try {
    return await start
  } finally {
    if (starting.get(threadId) === start) starting.delete(threadId)
  }
}

/** Adds a text to a thread's side chat, or opens one with it. */
export async function appendToSideChat(threadId: string, added: string): Promise<boolean> {
  const appendText = added.trim()
  if (!appendText || !hasSideChat(threadId)) return false
  const entry = sideChatOf(threadId)
  if (!entry) {
    const segment: PromptSegment = { kind: 'text', content: appendText, selection: true }
    return openSideChat(threadId, appendText, [segment], { autoStart: false })
  }
  if (needsWindow(entry)) {
    await callHost('openSideChatWindow', { ...entry, autoStart: false, appendText })
    return true
  }
  if (!entry.existingThreadId) {
    const { id, prompt, segments, selection } = entry
    await callHost('bindSideChatThread', {
      ...(id && { id }),
      prompt,
      ...(segments && { segments }),
      ...(selection !== undefined && { selection }),
    })
  }
  await callHost('openSideChatPanel', { ...entry, autoStart: false, appendText })
  usePanelStore.getState().setRightPanelTab('sideChat')
  return true
}

const sideChatOf = (threadId: string) => useSideChatPanelStore.getState().entries[threadId]

/** A thread's own window has no side panel, so its side chat opens in a window too. */
const needsWindow = ({ id }: SideChatEntry) =>
  isSideChatOrThreadWindow() || (id !== undefined && useSideChatPanelStore.getState().detachedIds.has(id))

async function showInPanel(entry: SideChatEntry) {
  const isShown = useSideChatPanelStore.getState().entry === entry
  if (!isShown) await callHost('openSideChatPanel', { ...entry, autoStart: false })
  usePanelStore.getState().setRightPanelTab('sideChat')
}

async function startSideChat(
  threadId: string,
  prompt: string,
  segments: readonly PromptSegment[] | undefined,
  { clientSubmissionId, autoStart = prompt.trim() !== '', unsent }: SideChatOptions,
): Promise<boolean> {
  const source = useAppStore.getState().threads.find((thread) => thread.id === threadId)
  if (!source || !canOpenSideChat(threadId, source.presentationMode)) return false
  await hostAdapterFor(source)?.withClient(requireConversationSnapshots)
  await callHost(isSideChatOrThreadWindow() ? 'openSideChatWindow' : 'openSideChatPanel', {
    ...(clientSubmissionId && { id: clientSubmissionId }),
    source: structuredClone(source),
    title: t('Side chat: {title}', { title: source.title }),
    context: null,
    prompt,
    autoStart,
    ...(segments && { segments: structuredClone(segments) }),
    ...(unsent && { unsent }),
  })
  return true
}

/**
 * Hosts that accept the parent conversation with a side chat's message, and pass it to the agent. Others are
 * asked again each time, because they may have been updated since.
 */
const snapshotHosts = new WeakSet<RemoteHostClient>()

async function requireConversationSnapshots(client: RemoteHostClient) {
  if (snapshotHosts.has(client)) return
  const { capabilities } = (await client.environment()) as {
    capabilities?: { conversationSnapshots?: { versions?: readonly unknown[] } }
  }
  if (!capabilities?.conversationSnapshots?.versions?.includes(1)) {
    throw new Error(t("The host of this thread doesn't support side chats."))
  }
  snapshotHosts.add(client)
}
