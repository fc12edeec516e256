import type { useAgentRuntimeUpdates } from '../../../agents/updates/useAgentRuntimeUpdates.ts'
import type { AgentStatus, ProviderMetadata } from '../../../contracts/records/agents/agentStatus.ts'
import type { PendingActions } from '../actions/usePendingActions.ts'
import type { AgentCatalogEntry } from '../catalog/agentCatalog.ts'
import type { MachineHost } from '../host/useMachineHost.ts'
import type { SignInPlan } from './signIn/signInRules.ts'

/** What the page of one agent gives to its rows and blocks. */
export type AgentPage = {
  host: MachineHost
  actions: PendingActions
  kind: string
  label: string
  /** Of the agent that the kind runs. */
  entry: AgentCatalogEntry | undefined
  registryId: string | undefined
  /** The kind's installed statuses on this machine and on the others. */
  everywhere: readonly AgentStatus[]
  signIn: SignInPlan
  updates: ReturnType<typeof useAgentRuntimeUpdates>
  account: ProviderMetadata | undefined
}
