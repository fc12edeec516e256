import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

export type Learning = {
  /** When the user last enabled learning. Messages from before that are never read. */
  since: string
  lastAt?: string
  /**
   * `readUntil` is the end of the last turn from which an agent has learned. It is a time, because positions
   * in a conversation are reused when the user takes back messages.
   */
  threads: Record<string, ThreadLearning>
}
type ThreadLearning = { isLeftOut?: boolean; readUntil?: string | undefined }

const NAME = 'memory-learning'

export const readLearning = (store: Store) => readHostValue<Learning>(store, NAME)
export const writeLearning = (store: Store, learning: Learning) => writeHostValue(store, NAME, learning)
export const readOrBeginLearning = (store: Store): Learning =>
  readLearning(store) ?? { since: new Date().toISOString(), threads: {} }

export const isThreadLeftOut = (store: Store, threadId: string): boolean =>
  readLearning(store)?.threads[threadId]?.isLeftOut === true

export function noteThreadLearning(store: Store, threadId: string, changes: ThreadLearning): void {
  const learning = readOrBeginLearning(store)
  const thread = { ...learning.threads[threadId], ...changes }
  writeLearning(store, { ...learning, threads: { ...learning.threads, [threadId]: thread } })
}

/**
 * Copies which messages of a thread agents have already learned from, or must not learn from. Call when a
 * conversation was copied, because the copy contains the same messages.
 */
export function copyLearning(store: Store, fromThreadId: string, toThreadId: string): void {
  const learning = readLearning(store)
  const thread = learning?.threads[fromThreadId]
  if (thread) writeLearning(store, { ...learning, threads: { ...learning.threads, [toThreadId]: thread } })
}
