import { notBuiltPort } from '../../contracts/notBuilt.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'

/** What the client in a browser hands on to folders above. Start-up fills it. */
export interface BrowserClientPorts {
  /** The agents of the bound host; both lists are empty while there is none. */
  noteAgentStatuses: (statuses: { windows: readonly AgentStatus[]; wsl: readonly AgentStatus[] }) => void
}

export const ports: BrowserClientPorts = {
  noteAgentStatuses: notBuiltPort('agent discovery', () => undefined),
}

export function fillBrowserClientPorts(filled: Partial<BrowserClientPorts>): void {
  Object.assign(ports, filled)
}
