import { installRemoteTransportPolicy } from '../clients/transportPolicy.ts'
import { chatSidebarTransportPolicy } from './chatSidebarTransportPolicy.ts'

/** Call this before any store is loaded, so that no request can bypass the policy. */
export const installChatSidebarPolicy = () => installRemoteTransportPolicy(chatSidebarTransportPolicy)
