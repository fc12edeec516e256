import { ClientEngineHost } from './clientEngineHost.ts'

/**
 * Parses and serializes large data for this window in a worker. There is only one, so that its limits apply
 * to the whole window.
 */
export const clientEngine = new ClientEngineHost()
