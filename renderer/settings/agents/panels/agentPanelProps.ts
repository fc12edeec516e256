import type { ReactNode } from 'react'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'

export type AgentPanelProps = {
  /** The kind of the agent, or of one of its profiles. */
  agentKind: string
  /** The agent's statuses on the selected machine. */
  statuses: readonly AgentStatus[]
  /** The statuses of all agents on the selected machine. */
  hostStatuses?: readonly AgentStatus[] | undefined
  workspaceIsClientDevice?: boolean | undefined
  wslDistros: readonly string[]
  onOpenProfile?: ((profileKind: string) => void) | undefined
  /** The rows that show where the agent is installed, for a panel that renders them itself. */
  installRows?: ReactNode
}
