import { RequestError } from '@agentclientprotocol/sdk/unstable'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import { HostError } from '../http/hostError.ts'
import { explainDiskFailure } from '../store/diskFailure.ts'
import type { AgentDefinition } from './agentTable.ts'

/** The next message starts one by itself, which knows all that was said. */
const NEEDLESS_ADVICE = / Please start a new session\.$/

/** What an agent's failure says to a person. The protocol's own words for it help nobody. */
export function agentErrorMessage(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined
  // The host itself failed to note something while the agent started.
  const ofDisk = explainDiskFailure(error)
  if (ofDisk) return ofDisk.message
  const words = error.message.replace(/^Internal error(: |$)/, '').replace(NEEDLESS_ADVICE, '')
  const message = messageWithin(words)
  const details = error instanceof RequestError ? detailsOf(error.data) : undefined
  return message || details
}

/** For whoever asked for an errand. Any other error would be logged, with last words of the agent that may hold secrets. */
export function agentRefusal({ label }: Pick<AgentDefinition, 'label'>, error: unknown): HostError {
  if (error instanceof HostError) return error
  return new HostError(502, 'agent_failed', agentErrorMessage(error) ?? `${label} failed without saying why.`)
}

/** Some agents pass on what their model's service answered, as it came. */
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
