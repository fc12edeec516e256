import { RequestError } from '@agentclientprotocol/sdk/unstable'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import { HostError } from '../http/hostError.ts'
import { explainDiskFailure } from '../store/diskFailure.ts'
import type { AgentDefinition } from './agentTable.ts'

/**
 * This advice is removed from errors, because the host starts a new session by itself, with the earlier
 * conversation.
 */
const NEEDLESS_ADVICE = / Please start a new session\.$/

/**
 * Returns the message of an agent's error, as the user should read it. Removes "Internal error", which the
 * protocol puts before many messages.
 */
export function agentErrorMessage(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined
  // The host itself may have failed, for example to store something on a full disk.
  const ofDisk = explainDiskFailure(error)
  if (ofDisk) return ofDisk.message
  const words = error.message.replace(/^Internal error(: |$)/, '').replace(NEEDLESS_ADVICE, '')
  const message = messageWithin(words)
  const details = error instanceof RequestError ? detailsOf(error.data) : undefined
  return message || details
}

/**
 * Converts the error of a one-off task, such as writing a title, into a `HostError`, which is sent to the
 * client. Any other type of error would be logged, and the agent's output in it may contain secrets.
 */
export function agentRefusal({ label }: Pick<AgentDefinition, 'label'>, error: unknown): HostError {
  if (error instanceof HostError) return error
  return new HostError(502, 'agent_failed', agentErrorMessage(error) ?? `${label} failed without saying why.`)
}

export function keepsTools({ label }: Pick<AgentDefinition, 'label'>): HostError {
  const message = `${label} can't write text in the background because its tools can't be turned off.`
  return new HostError(422, 'one_shot_unsupported', message)
}

/** Returns the message within an error, for agents that pass on the raw response of their model's service. */
function messageWithin(text: string): string {
  if (!text.startsWith('{')) return text
  try {
    const message = valueAtPath(JSON.parse(text), ['error', 'message'])
    return typeof message === 'string' && message ? message : text
  } catch {
    return text
  }
}

function detailsOf(data: unknown): string | undefined {
  if (typeof data === 'string') return data
  if (typeof data !== 'object' || data === null) return undefined
  const { details, message } = data as { details?: unknown; message?: unknown }
  return [details, message].find((value) => typeof value === 'string')
}
