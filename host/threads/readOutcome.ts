import type { StopReason } from '@agentclientprotocol/sdk/unstable'
import { agentErrorMessage } from '../agents/agentErrorMessage.ts'
import { isSignInMissing } from '../agents/agentSession.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import type { Failure, Outcome } from './turnOutcome.ts'

const UNFINISHED: Partial<Record<string, string>> = {
  refusal: 'The agent refused to continue.',
  max_tokens: 'The answer reached the length limit of the model.',
  max_turn_requests: 'The agent reached its limit of steps for one turn. Send a message to let it continue.',
}

/** Converts the agent's stop reason into the outcome of the turn. */
export function outcomeOf(reason: StopReason): Outcome {
  if (reason === 'cancelled') return { kind: 'cancelled', isOwn: true }
  const message = UNFINISHED[reason]
  return message ? { kind: 'unfinished', reason, message } : { kind: 'completed' }
}

/** Converts an error into the outcome of the turn. */
export function failureOf({ label }: Pick<AgentDefinition, 'label'>, error: unknown): Failure {
  const told = agentErrorMessage(error)
  const isSignedOut = isSignInMissing(error)
  const message = isSignedOut
    ? `${label} needs you to sign in. Then send your message again.`
    : (told ?? `${label} failed without saying why.`)
  return { kind: 'failed', message, told, isSignedOut }
}
