import { ClientEngineHost } from './clientEngineHost.ts'

/** The window's engine. One for all, so that its limits hold for the window as a whole. */
export const clientEngine = new ClientEngineHost()
