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
  /** Whether the user lets the thread's agent do everything without asking. */
  isTrusted: boolean
}

const EDITS = new Set(['edit', 'delete', 'move', 'switch_mode'])

/**
 * Returns the permissions of a delegated task, which never exceed those of its thread.
 *
 * Permission modes can't be compared between different agents. So the task gets the thread's mode only if it
 * has the same agent, or the most permissive mode if the thread has that. Otherwise, its agent has to ask
 * before it changes anything. An agent that may not edit gets a mode that only answers questions, or else has
 * to ask, so that the host can refuse.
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

/** Answers a permission request as the run's permissions say. Returns undefined if the user has to decide. */
export function decideByRights(
  { mayEdit, isTrusted }: RunRights,
  { toolCall, options }: RequestPermissionRequest,
  knownKind: string | undefined,
): RequestPermissionResponse | undefined {
  const kind = toolCall.kind ?? knownKind ?? 'other'
  const isRefused = !mayEdit && EDITS.has(kind)
  // A call of an unknown kind may be a question to the user, who then has to answer it.
  if (!isRefused && (!isTrusted || kind === 'other')) return undefined
  const option = options.find((one) => one.kind === (isRefused ? 'reject_once' : 'allow_once'))
  if (option) return { outcome: { outcome: 'selected', optionId: option.optionId } }
  return isRefused ? { outcome: { outcome: 'cancelled' } } : undefined
}
