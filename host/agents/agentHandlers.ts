import type { ClientApp } from '@agentclientprotocol/sdk/unstable'

/** Registers the host's handlers for an agent's requests and notifications. */
export type AgentHandlers = (app: ClientApp) => void
