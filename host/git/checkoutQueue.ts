import { createKeyedQueue } from '../keyedQueue.ts'
import { findRepository } from './repository.ts'

const byFolder = createKeyedQueue()
const byCheckout = createKeyedQueue()

/**
 * Runs changes to one checkout one after another. Several projects may be parts of the same checkout, and
 * share its index. Changes to the same folder run in the order in which clients requested them.
 */
export function inCheckoutQueue<T>(folder: string, work: () => Promise<T>): Promise<T> {
  return byFolder(folder, async () => {
    const checkout = await findRepository(folder).catch(() => undefined)
    return byCheckout(checkout?.root ?? folder, work)
  })
}
