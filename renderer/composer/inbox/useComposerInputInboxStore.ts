import * as z from 'zod'
import { create } from 'zustand'
import { PromptSegmentSchema, type PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { openWindowPost } from './openWindowPost.ts'
import { paneComposerKey } from '../../state/drafts/draftPaneId.ts'
import { keepTyped } from '../../state/persistence/keepInSession.ts'

interface ComposerInputInbox {
  itemsByComposer: Readonly<Record<string, PromptSegment[][]>>
  /** For a composer, or for the one in a pane. */
  enqueue: (composerOrPaneId: string, segments: readonly PromptSegment[]) => void
  /** Takes the batches out, the oldest first. */
  drain: (composerKey: string) => PromptSegment[][]
}

/** What other views have for a composer that may not be on screen. */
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

// On a phone, comments on a diff are written on a page of their own, and the system may throw it out at any time.
keepTyped(
  useComposerInputInboxStore,
  'quorvane-composer-inbox',
  z.object({ itemsByComposer: z.record(z.string(), z.array(z.array(PromptSegmentSchema))) }),
)
