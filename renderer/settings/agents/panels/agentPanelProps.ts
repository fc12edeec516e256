import type { ReactNode } from 'react'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'

/** What an agent's page gives the panel of its kind. */
export type AgentPanelProps = {
  /** The agent's, or that of one of its profiles. */
  agentKind: string
  /** Of this kind, on the chosen machine. */
  statuses: readonly AgentStatus[]
  /** Of all agents there. */
  hostStatuses?: readonly AgentStatus[] | undefined
  workspaceIsClientDevice?: boolean | undefined
  wslDistros: readonly string[]
  onOpenProfile?: ((profileKind: string) => void) | undefined
  /** For a panel that places them itself. */
  installRows?: ReactNode
}
