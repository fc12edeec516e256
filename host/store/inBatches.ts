import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Store } from './openStore.ts'

/** Deleting a thread with a long history takes a few milliseconds, in which the host can do nothing else. */
const AT_ONCE = 20

/**
 * Applies a change to many records, a few at a time, so that other clients and agents needn't wait until it is
 * complete. Returns the last records, which the caller must change itself, together with its answer. If the
 * host ends before that, the client repeats the request.
 */
export async function inBatches<T>(
  store: Store,
  records: readonly T[],
  change: (batch: readonly T[]) => void,
): Promise<readonly T[]> {
  let at = 0
  for (; at + AT_ONCE < records.length; at += AT_ONCE) {
    store.transaction(() => change(records.slice(at, at + AT_ONCE)))
    await nextTurn()
  }
  return records.slice(at)
}
