import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk/unstable'
import { carefulPolicy, readingPolicy } from '../../renderer/contracts/records/agents/capabilities.ts'
import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'

type Agent = Pick<AgentStatus, 'kind'> & {
  capabilities: Pick<AgentStatus['capabilities'], 'approvalPolicies' | 'bypassPermissions'>
}

export type RunRights = {
  approvalPolicy: string | undefined
  mayEdit: boolean
  /** The user has allowed the thread everything. */
  isTrusted: boolean
}

const EDITS = new Set(['edit', 'delete', 'move', 'switch_mode'])

/**
 * A run has no more rights than its thread. Between agents only the two ends of their modes compare, so another agent
 * gets everything or asks for everything. One that may not edit must ask too, or the host could not refuse.
 */
export function runRights(
  thread: Pick<ThreadConfig, 'approvalPolicy' | 'mode'>,
  lead: Agent | undefined,
  member: Agent | undefined,
  noEdits: boolean,
): RunRights {
  const isPlanning = thread.mode === 'plan'
  const mayEdit = !noEdits && !isPlanning
  const everything = (agent: Agent | undefined) => agent?.capabilities.bypassPermissions?.approvalPolicy
  const isTrusted =
    !isPlanning && Boolean(thread.approvalPolicy) && thread.approvalPolicy === everything(lead)
  const asking = member && (mayEdit ? carefulPolicy : readingPolicy)(member.capabilities)
  const inherited = isTrusted ? everything(member) : member?.kind === lead?.kind && thread.approvalPolicy
  return { approvalPolicy: (mayEdit && inherited) || asking, mayEdit, isTrusted }
}

/** The answer that the rights give by themselves. None: the user decides. */
export function decideByRights(
  { mayEdit, isTrusted }: RunRights,
  { toolCall, options }: RequestPermissionRequest,
  knownKind: string | undefined,
): RequestPermissionResponse | undefined {
  const kind = toolCall.kind ?? knownKind ?? 'other'
  const isRefused = !mayEdit && EDITS.has(kind)
  // What is of no known kind may be a question to the user.
  if (!isRefused && (!isTrusted || kind === 'other')) return undefined
  const option = options.find((one) => one.kind === (isRefused ? 'reject_once' : 'allow_once'))
  if (option) return { outcome: { outcome: 'selected', optionId: option.optionId } }
  return isRefused ? { outcome: { outcome: 'cancelled' } } : undefined
}
