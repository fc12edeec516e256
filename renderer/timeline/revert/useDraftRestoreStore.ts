import * as z from 'zod'
import { create } from 'zustand'
import type { MessageContentPart } from '../../contracts/records/threads/promptSegment.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { dropKey, setKey } from '../../state/app/recordKeys.ts'
import { keepTyped } from '../../state/persistence/keepInSession.ts'

type MessageBeingReverted = {
  itemId: string
  content: readonly MessageContentPart[]
  /**
   * Whether this page still waits for the host's answer to the revert. Not stored, because a reloaded page
   * won't get the answer.
   */
  isAwaited?: boolean
}

type DraftRestores = {
  byThread: Record<string, readonly MessageContentPart[]>
  /**
   * Messages that a host is reverting. Kept here because the host may finish without this page noticing, and
   * the conversation then no longer contains their text.
   */
  underway: Record<string, MessageBeingReverted>
  begin: (threadId: string, message: MessageBeingReverted) => void
  /**
   * Call it if the host hasn't answered a revert. The message's text is kept, because the host may have
   * removed the message anyway.
   */
  leaveOpen: (threadId: string) => void
  /** Puts the text of the reverted message back into the composer, unless that has been done already. */
  finish: (threadId: string, itemId: string) => void
  /** Call it if the message was not reverted. */
  cancel: (threadId: string) => void
  take: (threadId: string) => readonly MessageContentPart[] | undefined
}

/**
 * Messages that the user has reverted. They are kept until the composer of their thread shows them as a
 * draft.
 */
export const useDraftRestoreStore = create<DraftRestores>()((set, get) => ({
  byThread: {},
  underway: {},
  begin: (threadId, message) =>
    set({ underway: setKey(get().underway, threadId, { ...message, isAwaited: true }) }),
  leaveOpen(threadId) {
    const { underway } = get()
    const message = underway[threadId]
    if (message) set({ underway: setKey(underway, threadId, { ...message, isAwaited: false }) })
  },
  finish(threadId, itemId) {
    const { byThread, underway } = get()
    const message = underway[threadId]
    if (message?.itemId !== itemId) return
    set({ byThread: setKey(byThread, threadId, message.content), underway: dropKey(underway, threadId) })
  },
  cancel: (threadId) => set({ underway: dropKey(get().underway, threadId) }),
  take(threadId) {
    const content = get().byThread[threadId]
    if (content) set({ byThread: dropKey(get().byThread, threadId) })
    return content
  },
}))

/**
 * Whether the host's answer to a revert was missed, for example because the page was reloaded. Then only the
 * conversation shows whether the message was removed.
 */
export const isRevertOpen =
  (threadId: string) =>
  ({ underway }: DraftRestores): boolean =>
    underway[threadId] !== undefined && !underway[threadId].isAwaited

const contentSchema = z.array(z.custom<MessageContentPart>(isRecord))

// Stored, because no conversation contains these messages any more, and the user may have gone to another
// thread before the host was done.
keepTyped(
  useDraftRestoreStore,
  'quorvane-reverted-messages',
  z.object({
    byThread: z.record(z.string(), contentSchema),
    underway: z.record(z.string(), z.object({ itemId: z.string(), content: contentSchema })).default({}),
  }),
)
