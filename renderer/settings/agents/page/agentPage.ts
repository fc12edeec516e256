import type { useAgentRuntimeUpdates } from '../../../agents/updates/useAgentRuntimeUpdates.ts'
import type { AgentStatus, ProviderMetadata } from '../../../contracts/records/agents/agentStatus.ts'
import type { PendingActions } from '../actions/usePendingActions.ts'
import type { AgentCatalogEntry } from '../catalog/agentCatalog.ts'
import type { MachineHost } from '../host/useMachineHost.ts'
import type { SignInPlan } from './signIn/signInRules.ts'

/** What the page of one agent passes to its rows and sections. */
export type AgentPage = {
  host: MachineHost
  actions: PendingActions
  kind: string
  label: string
  /** The catalog entry of the agent. A profile has the entry of its agent. */
  entry: AgentCatalogEntry | undefined
  registryId: string | undefined
  /**
   * The statuses of the agent's installations on the selected machine's host and on this window's own host.
   */
  everywhere: readonly AgentStatus[]
  signIn: SignInPlan
  updates: ReturnType<typeof useAgentRuntimeUpdates>
  account: ProviderMetadata | undefined
}
