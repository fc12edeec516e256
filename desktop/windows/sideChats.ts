import { randomUUID } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import {
  sideChatComposerId,
  type SideChatBinding,
  type SideChatDraft,
  type SideChatRequest,
} from '../../renderer/contracts/shell/sideChat.ts'
import type { Windows } from './openWindows.ts'
import { readSideChats, saveSideChats } from './savedSideChats.ts'
import type { ShellWindow } from './shellWindow.ts'
import {
  bindSideChat,
  closeSideChat,
  hideSideChat,
  panelStateOf,
  placeSideChat,
  type SideChatTable,
} from './sideChatTable.ts'

/**
 * How long to wait after a side chat's window has closed, before hiding the side chat. If the main window has
 * closed by then, the user has quit, and the side chat is not hidden.
 */
const QUIT_MS = 1000

export type SideChats = ReturnType<typeof createSideChats>

/** Manages the side chats. Each change is reported to all windows, and saved to `file`. */
export function createSideChats(windows: () => Windows, file: string) {
  let table = readSideChats(file)
  const entryOf = ({ kind, key }: ShellWindow) =>
    table.entries.find(({ id }) => kind === 'sideChat' && id === key)

  function replace(next: SideChatTable) {
    table = next
    saveSideChats(file, table)
  }

  function change(next: SideChatTable) {
    const closedThreadId = next.disposing.find((entry) => !table.disposing.includes(entry))?.existingThreadId
    replace(next)
    const message = { ...panelStateOf(table), closedThreadId }
    for (const window of windows().all()) {
      window.link?.send('onWindowPanelState', message)
      if (window.kind === 'sideChat' && !table.detachedIds.includes(window.key)) ignoreFailure(window.close())
    }
  }

  async function open({ appendText, ...request }: SideChatRequest, place: 'panel' | 'window') {
    const entry = { ...request, id: request.id ?? randomUUID() }
    const { id } = entry
    // If the side chat already has a window, keep the draft in it, which is newer than the caller's.
    if (place === 'panel' || !table.detachedIds.includes(id)) change(placeSideChat(table, entry, place))
    await (place === 'panel' ? windows().main.focus() : windows().show('sideChat', id))
    if (!appendText) return
    const composerInput = { composerId: sideChatComposerId(id), text: appendText }
    const { threadIds, hiddenThreadIds } = panelStateOf(table)
    const shownIn = place === 'panel' ? windows().main : windows().find('sideChat', id)
    shownIn?.deliver('onWindowPanelState', { threadIds, hiddenThreadIds, composerInput })
  }

  return {
    state: () => panelStateOf(table),
    entryOf,
    open,
    async attach(window: ShellWindow, draft: SideChatDraft) {
      replace(bindSideChat(table, window.key, draft))
      const entry = entryOf(window)
      if (!entry) throw new Error('This window shows no side chat.')
      await open(entry, 'panel')
    },
    bind(window: ShellWindow, binding: SideChatBinding) {
      change(bindSideChat(table, binding.id ?? entryOf(window)?.id ?? table.shownId, binding))
    },
    close(sourceThreadId?: string) {
      const ofSource = table.entries.find(({ source }) => source.id === sourceThreadId)
      change(closeSideChat(table, sourceThreadId ? ofSource?.id : table.shownId))
    },
    /**
     * Closing a window only hides its side chat. If the window never appeared, the side chat moves to the
     * panel in the main window.
     */
    windowClosed(window: ShellWindow) {
      const end = () => {
        const entry = entryOf(window)
        if (!entry || !table.detachedIds.includes(entry.id)) return
        const isOpenAgain = windows().find('sideChat', entry.id) !== undefined
        if (isOpenAgain || !windows().find('main')) return
        change(window.link ? hideSideChat(table, entry.id) : placeSideChat(table, entry, 'panel'))
      }
      setTimeout(end, QUIT_MS).unref()
    },
    /** Moves the side chats of closed windows to the panel of the next main window. */
    allWindowsClosed() {
      table = { ...table, detachedIds: [] }
    },
  }
}
