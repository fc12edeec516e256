import * as z from 'zod'
import { create } from 'zustand'
import type { MessageContentPart } from '../../contracts/records/threads/promptSegment.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { dropKey, setKey } from '../../state/app/recordKeys.ts'
import { keepTyped } from '../../state/persistence/keepInSession.ts'

type MessageBeingReverted = {
  itemId: string
  content: readonly MessageContentPart[]
  /** This page still waits for the host's answer. It isn't stored, as the next page will hear of none. */
  isAwaited?: boolean
}

type DraftRestores = {
  byThread: Record<string, readonly MessageContentPart[]>
  /** Those that a host is taking back. It may be done before anyone hears of it, and has their text no more. */
  underway: Record<string, MessageBeingReverted>
  begin: (threadId: string, message: MessageBeingReverted) => void
  /** No answer has come, and the host may have taken it back all the same. */
  leaveOpen: (threadId: string) => void
  /** Gives the message back, if that hasn't been done yet. */
  finish: (threadId: string, itemId: string) => void
  /** The message is still where it was. */
  cancel: (threadId: string) => void
  take: (threadId: string) => readonly MessageContentPart[] | undefined
}

/** Messages that were taken back, until the composers of their threads pick them up. */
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

/** Then only the conversation tells whether the message was taken back. */
export const isRevertOpen =
  (threadId: string) =>
  ({ underway }: DraftRestores): boolean =>
    underway[threadId] !== undefined && !underway[threadId].isAwaited

const contentSchema = z.array(z.custom<MessageContentPart>(isRecord))

// No conversation has them any more, and the user may have gone to another thread before the host was done.
keepTyped(
  useDraftRestoreStore,
  'quorvane-reverted-messages',
  z.object({
    byThread: z.record(z.string(), contentSchema),
    underway: z.record(z.string(), z.object({ itemId: z.string(), content: contentSchema })).default({}),
  }),
)
