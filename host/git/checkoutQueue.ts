import { createKeyedQueue } from '../keyedQueue.ts'

/** Runs changes to one folder one after another, in the order in which clients asked for them. */
export const inCheckoutQueue = createKeyedQueue()
