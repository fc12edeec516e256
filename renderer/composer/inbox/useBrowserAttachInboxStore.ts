/*
 * Keeps elements picked in the embedded browser until the composer they are meant for takes them.
 * A new item goes to the thread's separate window if that has one, and otherwise waits in memory
 * under its composer's key. The hook watches that key and drains it in an effect, so a composer
 * also gets what was queued before it mounted.
 */
import { useEffect, useEffectEvent } from 'react'
import { create } from 'zustand'
import { paneComposerKey } from '../../state/drafts/draftPaneId.ts'
import { openWindowPost } from './openWindowPost.ts'

/**
 * Applies to each composer separately. The oldest items go first: a 51st item pushes out the
 * first.
 */
export const BROWSER_ATTACH_INBOX_CAP = 50

/** An element that was selected in the embedded browser, with a screenshot of it. */
export type BrowserAttachItem = {
  id: string
  createdAt: number
  /** Can also be the key of a new thread's composer or of its pane. */
  threadId: string
  attachmentPath: string
  attachmentName: string
  mimeType: string
  selector: string
  sourceUrl: string
  anchorX?: number
  anchorY?: number
}

type BrowserAttachInbox = {
  itemsByThread: Readonly<Record<string, BrowserAttachItem[]>>
  enqueue: (item: Omit<BrowserAttachItem, 'id' | 'createdAt'>) => void
  drain: (composerKey: string) => BrowserAttachItem[]
}

export const useBrowserAttachInboxStore = create<BrowserAttachInbox>()((set, get) => ({
  itemsByThread: {},
  enqueue(item) {
    // The other window calls enqueue again with this item. There, postToWindow returns false, so
    // the item is stored and gets its id and time in that window.
    if (postToWindow(item.threadId, item)) return
    const { itemsByThread } = get()
    const composerKey = paneComposerKey(item.threadId)
    const items = [
      ...(itemsByThread[composerKey] ?? []),
      { ...item, id: crypto.randomUUID(), createdAt: Date.now() },
    ]
    set({ itemsByThread: { ...itemsByThread, [composerKey]: items.slice(-BROWSER_ATTACH_INBOX_CAP) } })
  },
  drain(composerKey) {
    const { [composerKey]: items, ...others } = get().itemsByThread
    if (items) set({ itemsByThread: others })
    return items ?? []
  },
}))

const postToWindow = openWindowPost<Omit<BrowserAttachItem, 'id' | 'createdAt'>>('picks', (_threadId, item) =>
  useBrowserAttachInboxStore.getState().enqueue(item),
)

export type PickedElement = {
  path: string
  name: string
  mimeType: string
  selector: string
  sourceUrl: string
}

export function useBrowserAttachInboxDrain(
  composerKey: string,
  onItem: (element: PickedElement) => void,
): void {
  const waiting = useBrowserAttachInboxStore((state) => state.itemsByThread[composerKey])
  const take = useEffectEvent(
    ({ attachmentPath, attachmentName, mimeType, selector, sourceUrl }: BrowserAttachItem) =>
      onItem({ path: attachmentPath, name: attachmentName, mimeType, selector, sourceUrl }),
  )
  useEffect(() => {
    // Draining empties the entry before the items are handed over, so the run that this change
    // triggers finds nothing to deliver.
    if (waiting) for (const item of useBrowserAttachInboxStore.getState().drain(composerKey)) take(item)
  }, [composerKey, waiting])
}
