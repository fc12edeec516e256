import { ClientEngineHost } from './clientEngineHost.ts'

/** The engine of this window. Everyone shares it, so that its limits apply to the whole window. */
export const clientEngine = new ClientEngineHost()
