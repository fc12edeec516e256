import type * as z from 'zod'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { RuntimeGapSchema, RuntimeNoticeSchema } from '../../contracts/records/threads/historyPages.ts'

/*
 * What a host reported about gaps in a thread's history: events that it refused to store, or a part that it
 * couldn't read. The thread pane shows the notice until the user reviews it.
 */

export type RuntimeNotice = z.infer<typeof RuntimeNoticeSchema>
export type RuntimeGap = z.infer<typeof RuntimeGapSchema>

export interface ThreadRuntimeNotice {
  readonly notice: RuntimeNotice | null
  readonly gap: RuntimeGap | null
  readonly needsReview: boolean
  /** The source of the report. A report from another source replaces this one. */
  readonly authority: string
}

const notices = new Map<string, ThreadRuntimeNotice>()
const listeners = new Set<() => void>()

export function readThreadRuntimeNotice(threadId: string): ThreadRuntimeNotice | undefined {
  return notices.get(threadId)
}

export function subscribeThreadRuntimeNotices(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/**
 * Stores what a host reported about gaps in a thread's history. `notice` is null if there are none, and
 * undefined if the host reported nothing.
 */
export function recordThreadRuntimeNotice(
  threadId: string,
  authority: string,
  notice: RuntimeNotice | null | undefined,
): void {
  const entry = entryOf(threadId, authority)
  if (notice !== undefined) {
    const gap = notice ? (entry?.gap ?? null) : null
    const next = { notice, gap, needsReview: false, authority }
    if (!isSameData(entry, next)) write(threadId, next)
  } else if (!entry) {
    write(threadId, { notice: null, gap: null, needsReview: false, authority })
  } else if (entry.notice && isHarmless(entry.notice)) {
    write(threadId, { ...entry, notice: null, needsReview: false })
  } else if (entry.needsReview) {
    write(threadId, { ...entry, needsReview: false })
  }
}

export function recordThreadRuntimeGap(threadId: string, authority: string, gap: RuntimeGap | null): void {
  const entry = entryOf(threadId, authority)
  if (entry && isSameData(entry.gap, gap)) return
  write(threadId, { notice: null, needsReview: false, ...entry, gap, authority })
}

/** Notes that a thread's history couldn't be read, so that the user can ask the host to check it again. */
export function noteThreadHistoryFailure(threadId: string, authority: string): void {
  const entry = entryOf(threadId, authority)
  if (!entry?.needsReview)
    write(threadId, { notice: null, gap: null, ...entry, authority, needsReview: true })
}

export function forgetThreadRuntimeNotice(threadId: string): void {
  if (notices.delete(threadId)) notify()
}

function entryOf(threadId: string, authority: string): ThreadRuntimeNotice | undefined {
  const entry = notices.get(threadId)
  return entry?.authority === authority ? entry : undefined
}

/** Whether the host only noticed that it wasn't shut down properly, and found nothing missing. */
function isHarmless({ source, reason, refusedEvents, refusedBytes }: RuntimeNotice): boolean {
  return source === 'suspect' && reason === 'unclean-epoch' && refusedEvents === 0 && refusedBytes === 0
}

function write(threadId: string, entry: ThreadRuntimeNotice): void {
  notices.set(threadId, entry)
  notify()
}

function notify(): void {
  for (const listener of new Set(listeners)) listener()
}
