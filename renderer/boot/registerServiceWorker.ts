/*
 * Passes each call on to `notBuilt`, and registers nothing itself.
 */
import { notBuilt } from '../contracts/notBuilt.ts'

export const registerCanonicalServiceWorker = () => notBuilt('use without a connection')
