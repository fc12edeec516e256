import { orAborted } from '../../runtime/client/abort.ts'
import type { ReviewTarget } from '../reviewTarget.ts'

/** The user has no more patience with an agent that writes a text. Nothing has failed. */
export class WritingStopped extends Error {
  override name = 'WritingStopped'
}

/** By checkout: the lock lets only one agent write there. */
const writing = new Map<string, AbortController>()

/** Lets the user go on at once. What the agent still says is dropped. */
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
