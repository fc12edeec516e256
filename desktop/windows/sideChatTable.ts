import type {
  SideChatBinding,
  SideChatEntry,
  WindowPanelStateMessage,
} from '../../renderer/contracts/shell/sideChat.ts'

export type KeptSideChat = SideChatEntry & { id: string }

export type SideChatTable = {
  readonly entries: readonly KeptSideChat[]
  /** The side chats in windows of their own. */
  readonly detachedIds: readonly string[]
  /** The side chat in the main window's panel. */
  readonly shownId?: string
  /** Closed side chats whose threads the main window must delete. They stay in this list after that. */
  readonly disposing: readonly KeptSideChat[]
}

export const NO_SIDE_CHATS: SideChatTable = { entries: [], detachedIds: [], disposing: [] }

/**
 * The maximum number of closed side chats in `disposing`. The main window deletes their threads, but doesn't
 * report that. So the newest ones always stay in the list, in case the window has missed the request during a
 * reload.
 */
const MAX_DISPOSING = 50

/**
 * Opens a side chat in the panel or a window, or moves it there. Closes any other side chat that was opened
 * from the same thread.
 */
export function placeSideChat(
  table: SideChatTable,
  entry: KeptSideChat,
  place: 'panel' | 'window',
): SideChatTable {
  const { id } = entry
  const old = table.entries.find(({ source }) => source.id === entry.source.id)
  const rest = old && old.id !== id ? closeSideChat(table, old.id) : table
  // Keep the id of the side chat's thread if it is already known. The caller may not know the thread yet, and
  // would then send the first message again, to a new thread.
  const existingThreadId = entry.existingThreadId ?? (old?.id === id ? old.existingThreadId : undefined)
  const kept = existingThreadId ? { ...entry, existingThreadId, autoStart: false } : entry
  const others = rest.detachedIds.filter((each) => each !== id)
  return {
    entries: [...rest.entries.filter((each) => each.id !== id), kept],
    detachedIds: place === 'window' ? [...others, id] : others,
    shownId: place === 'panel' ? id : rest.shownId === id ? undefined : rest.shownId,
    disposing: rest.disposing,
  }
}

/**
 * Stores a side chat's draft and, once the side chat has a thread, the thread's id. Doesn't reopen a closed
 * side chat.
 */
export function bindSideChat(
  table: SideChatTable,
  id: string | undefined,
  binding: SideChatBinding,
): SideChatTable {
  const { prompt, segments, selection, threadId } = binding
  const bind = (entry: KeptSideChat): KeptSideChat => ({
    ...entry,
    prompt,
    segments,
    selection: selection ?? entry.selection,
    existingThreadId: threadId ?? entry.existingThreadId,
    autoStart: false,
  })
  return { ...table, entries: table.entries.map((entry) => (entry.id === id ? bind(entry) : entry)) }
}

/** Hides a side chat. The user can reopen it with a button of the thread from which it was opened. */
export function hideSideChat(table: SideChatTable, id: string): SideChatTable {
  return { ...table, detachedIds: table.detachedIds.filter((each) => each !== id) }
}

export function closeSideChat(table: SideChatTable, id: string | undefined): SideChatTable {
  const ended = table.entries.filter((entry) => entry.id === id && entry.existingThreadId)
  return {
    entries: table.entries.filter((entry) => entry.id !== id),
    detachedIds: table.detachedIds.filter((each) => each !== id),
    shownId: table.shownId === id ? undefined : table.shownId,
    disposing: [...table.disposing, ...ended].slice(-MAX_DISPOSING),
  }
}

export function panelStateOf({
  entries,
  detachedIds,
  shownId,
  disposing,
}: SideChatTable): WindowPanelStateMessage {
  const threadIdsOf = (list: readonly KeptSideChat[]) => list.flatMap((entry) => entry.existingThreadId ?? [])
  return {
    threadIds: threadIdsOf(entries),
    hiddenThreadIds: threadIdsOf([...entries, ...disposing]),
    panel: entries.find((entry) => entry.id === shownId) ?? null,
    panels: [...entries],
    detachedIds: [...detachedIds],
    disposing: [...disposing],
  }
}
