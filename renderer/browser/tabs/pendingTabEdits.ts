import type { BrowserBookmark, BrowserState } from '../../contracts/records/hosts/browser.ts'

/** A change that the user made to the browser's tabs or bookmarks. */
export type BrowserTabEdit =
  | { kind: 'close'; tabId: string }
  | { kind: 'bookmark-bar'; visible: boolean }
  /** Without `bookmark`, removes the bookmark of this address. */
  | { kind: 'bookmark'; url: string; bookmark?: BrowserBookmark }

interface PendingEdit {
  readonly edit: BrowserTabEdit
  isDispatched: boolean
}

/** The edits that the host hasn't confirmed, in the order in which the user made them. */
let pending: PendingEdit[] = []

export interface PendingTabEdit {
  /** Identifies the edit among the window's pending actions. See `browserActionOwnerKey`. */
  readonly key: string
  /**
   * Call this right before sending the edit. Returns false if the browser belongs to another host by now; the
   * edit must not be sent then.
   */
  dispatch: () => boolean
  /** Call this with the result of sending the edit. Returns false if the edit had already ended. */
  settle: (hasSucceeded: boolean) => boolean
}

/**
 * Registers an edit before the host has confirmed it. `onChange` is called when the visible state changes.
 */
export function addPendingTabEdit(edit: BrowserTabEdit, onChange: () => void): PendingTabEdit {
  const entry: PendingEdit = { edit, isDispatched: false }
  pending.push(entry)
  onChange()
  const isPending = () => pending.includes(entry)
  return {
    key: `browser:${edit.kind}:${edit.kind === 'close' ? edit.tabId : crypto.randomUUID()}`,
    dispatch() {
      entry.isDispatched = true
      return isPending()
    },
    settle(hasSucceeded) {
      if (!isPending()) return false
      // After a success, the edit stays until the host's next report contains it.
      if (!hasSucceeded) {
        pending = pending.filter((other) => other !== entry)
        onChange()
      }
      return true
    },
  }
}

export function forgetPendingTabEdits(): void {
  pending = []
}

/**
 * Returns the browser's state with the pending edits applied. Set `isReport` if the state has just come from
 * the host. Edits that it already contains are then no longer pending.
 */
export function applyPendingBrowserTabEdits(state: BrowserState, isReport: boolean): BrowserState {
  if (isReport)
    pending = pending.filter(({ edit, isDispatched }) => !isDispatched || !isReflected(state, edit))
  return pending.reduce((shown, { edit }) => applyEdit(shown, edit), state)
}

function isReflected(
  { tabs, bookmarks = [], bookmarkBarVisible = false }: BrowserState,
  edit: BrowserTabEdit,
) {
  switch (edit.kind) {
    case 'close':
      return !tabs.some(({ tabId }) => tabId === edit.tabId)
    case 'bookmark-bar':
      return bookmarkBarVisible === edit.visible
    case 'bookmark': {
      const reported = bookmarks.find(({ url }) => url === edit.url)
      return reported?.title === edit.bookmark?.title
    }
  }
}

function applyEdit(state: BrowserState, edit: BrowserTabEdit): BrowserState {
  switch (edit.kind) {
    case 'close': {
      const index = state.tabs.findIndex(({ tabId }) => tabId === edit.tabId)
      if (index < 0) return state
      const tabs = state.tabs.toSpliced(index, 1)
      const neighbour = tabs[index] ?? tabs.at(-1)
      const activeTabId = state.activeTabId === edit.tabId ? (neighbour?.tabId ?? null) : state.activeTabId
      return { ...state, tabs, activeTabId }
    }
    case 'bookmark-bar':
      return { ...state, bookmarkBarVisible: edit.visible }
    case 'bookmark': {
      const bookmarks = state.bookmarks ?? []
      const index = bookmarks.findIndex(({ url }) => url === edit.url)
      const added = edit.bookmark ? [edit.bookmark] : []
      if (index < 0) return { ...state, bookmarks: [...bookmarks, ...added] }
      return { ...state, bookmarks: bookmarks.toSpliced(index, 1, ...added) }
    }
  }
}
