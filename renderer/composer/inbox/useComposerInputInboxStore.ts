import * as z from 'zod'
import { create } from 'zustand'
import { PromptSegmentSchema, type PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { openWindowPost } from './openWindowPost.ts'
import { paneComposerKey } from '../../state/drafts/draftPaneId.ts'
import { keepTyped } from '../../state/persistence/keepInSession.ts'

interface ComposerInputInbox {
  itemsByComposer: Readonly<Record<string, PromptSegment[][]>>
  /** Accepts the key of a composer or the id of its pane. */
  enqueue: (composerOrPaneId: string, segments: readonly PromptSegment[]) => void
  /** Removes and returns the content that is waiting for this composer, oldest first. */
  drain: (composerKey: string) => PromptSegment[][]
}

/** Content from other views for a composer that may not be mounted. */
export const useComposerInputInboxStore = create<ComposerInputInbox>()((set, get) => ({
  itemsByComposer: {},
  enqueue(composerOrPaneId, segments) {
    const composerKey = paneComposerKey(composerOrPaneId)
    if (segments.length === 0 || postToWindow(composerKey, segments)) return
    const { itemsByComposer } = get()
    const batches = [...(itemsByComposer[composerKey] ?? []), [...segments]]
    set({ itemsByComposer: { ...itemsByComposer, [composerKey]: batches } })
  },
  drain(composerKey) {
    const { [composerKey]: batches, ...others } = get().itemsByComposer
    if (batches) set({ itemsByComposer: others })
    return batches ?? []
  },
}))

const postToWindow = openWindowPost<readonly PromptSegment[]>('input', (threadId, segments) =>
  useComposerInputInboxStore.getState().enqueue(threadId, segments),
)

// Store the inbox in the browser: phones may close the page at any time, and review comments are written on
// another page than the prompt.
keepTyped(
  useComposerInputInboxStore,
  'quorvane-composer-inbox',
  z.object({ itemsByComposer: z.record(z.string(), z.array(z.array(PromptSegmentSchema))) }),
)
