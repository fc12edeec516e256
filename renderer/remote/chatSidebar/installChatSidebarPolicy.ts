import { installRemoteTransportPolicy } from '../clients/transportPolicy.ts'
import { chatSidebarTransportPolicy } from './chatSidebarTransportPolicy.ts'

/** Before any store loads: from then on nothing reaches a host past the policy. */
export const installChatSidebarPolicy = () => installRemoteTransportPolicy(chatSidebarTransportPolicy)
