import { installRemoteTransportPolicy } from '../clients/transportPolicy.ts'
import { chatSidebarTransportPolicy } from './chatSidebarTransportPolicy.ts'

/**
 * Restricts the browser extension's side panel to one host. Call this before any store is loaded, so that no
 * request is sent without the restriction.
 */
export const installChatSidebarPolicy = () => installRemoteTransportPolicy(chatSidebarTransportPolicy)
