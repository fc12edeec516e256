import { orAborted } from '../../runtime/client/abort.ts'
import type { ReviewTarget } from '../reviewTarget.ts'

/** Thrown when the user stops an agent that is writing a text. Not a failure. */
export class WritingStopped extends Error {
  override name = 'WritingStopped'
}

/**
 * The agents that are currently writing a text, keyed by checkout. Each checkout is locked meanwhile, so it
 * has at most one.
 */
const writing = new Map<string, AbortController>()

/**
 * Waits for the text that an agent writes, but rejects as soon as the user stops the agent. A late answer is
 * ignored.
 */
export async function untilStopped<Result>(
  { storeKey }: ReviewTarget,
  write: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController()
  writing.set(storeKey, controller)
  try {
    return await orAborted(write(controller.signal), controller.signal)
  } finally {
    writing.delete(storeKey)
  }
}

export const stopWriting = ({ storeKey }: ReviewTarget): void =>
  writing.get(storeKey)?.abort(new WritingStopped())
