import { RequestError } from '@agentclientprotocol/sdk/unstable'

/** What an agent's failure says to a person. The protocol's own words for it help nobody. */
export function agentErrorMessage(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined
  const message = error.message.replace(/^Internal error(: |$)/, '')
  const details = error instanceof RequestError ? detailsOf(error.data) : undefined
  return message || details
}

function detailsOf(data: unknown): string | undefined {
  if (typeof data === 'string') return data
  if (typeof data !== 'object' || data === null) return undefined
  const { details, message } = data as { details?: unknown; message?: unknown }
  return [details, message].find((value) => typeof value === 'string')
}
