import type { ClientApp } from '@agentclientprotocol/sdk/unstable'

/** Registers what the host answers when an agent asks or reports something. */
export type AgentHandlers = (app: ClientApp) => void
