import * as z from 'zod'
import { create } from 'zustand'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { SideChatEntry, SideChatSelection } from '../../contracts/shell/sideChat.ts'
import { retainSideChatThread } from '../../state/app/sideChats.ts'
import { keepTyped } from '../../state/persistence/keepInSession.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

type SideChats = {
  /** The side chat in the side panel. */
  entry: SideChatEntry | null
  /** Keyed by the id of the thread that a side chat is about. */
  entries: Readonly<Record<string, SideChatEntry>>
  /** Side chats in their own windows. */
  detachedIds: ReadonlySet<string>
  /** The side chat whose panel the user has closed. It stays available. */
  hiddenId: string | null
}

/** This window's copy of the side chats that the desktop shell stores. */
export const useSideChatPanelStore = create<SideChats>()(() => ({
  entry: null,
  entries: {},
  detachedIds: new Set(),
  hiddenId: null,
}))

// Remember across reloads which side chat the user has hidden, because the shell reports the panel's side
// chat to a new page as if it had just been opened.
keepTyped(useSideChatPanelStore, 'quorvane-hidden-side-chat', z.object({ hiddenId: z.string().nullable() }))
usePanelStore.subscribe(({ sideChatPanelOpen: isOpen }, before) => {
  if (isOpen === before.sideChatPanelOpen) return
  useSideChatPanelStore.setState(({ entry }) => ({ hiddenId: isOpen ? null : (entry?.id ?? null) }))
})

/**
 * Stores the side chats that the desktop shell reports. If `list` is given, it replaces all of them.
 * Otherwise, adds `told`, or removes all of them if `told` is null.
 */
export function setSideChatPanelEntries(
  told: SideChatEntry | null,
  list?: readonly SideChatEntry[],
  detachedIds: readonly string[] = [],
): void {
  const before = useSideChatPanelStore.getState()
  const shown = before.entry
  // This window has the latest text of the open side chat. The desktop shell receives it only now and then,
  // such as when the panel closes, so its copy may be stale.
  const latest = (each: SideChatEntry) =>
    shown && shown.id === each.id && !each.existingThreadId ? shown : each
  const entry = told && latest(told)
  const listed = list?.map(latest) ?? (entry ? [...Object.values(before.entries), entry] : [])
  const entries = Object.fromEntries(listed.map((each) => [each.source.id, each]))
  holdThreadsOf(entries)
  const hiddenId = entry && before.hiddenId
  useSideChatPanelStore.setState({ entry, entries, detachedIds: new Set(detachedIds), hiddenId })
  if (entry?.id === before.entry?.id && !entry === !before.entry) return
  if (entry?.id && entry.id === before.hiddenId) return
  usePanelStore.setState({ sideChatPanelOpen: entry !== null, ...(entry && { rightPanelTab: 'sideChat' }) })
}

/** Stores what the user has typed into the shown side chat, and the id of its thread once there is one. */
export function updateSideChatPanelEntry(
  id: string | undefined,
  prompt: string,
  selection?: SideChatSelection,
  segments?: readonly PromptSegment[],
  threadId?: string,
): void {
  const { entry: shown, entries: known } = useSideChatPanelStore.getState()
  if (!shown || shown.id !== id) return
  const entry = {
    ...shown,
    prompt,
    autoStart: false,
    ...(selection && { selection }),
    ...(segments && { segments }),
    ...(threadId && { existingThreadId: threadId }),
  }
  const entries = { ...known, [entry.source.id]: entry }
  holdThreadsOf(entries)
  useSideChatPanelStore.setState({ entry, entries })
}

const holds = new Map<string, () => void>()

function holdThreadsOf(entries: SideChats['entries']): void {
  const wanted = new Set(Object.values(entries).flatMap(({ existingThreadId }) => existingThreadId ?? []))
  for (const threadId of wanted) if (!holds.has(threadId)) holds.set(threadId, retainSideChatThread(threadId))
  for (const [threadId, release] of holds) {
    if (!wanted.has(threadId) && holds.delete(threadId)) release()
  }
}
