import type { FetchLike } from '@modelcontextprotocol/client'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'

const GREETING: readonly unknown[] = ['initialize', 'notifications/initialized']

/**
 * Repeats the MCP handshake after a reconnect. When a stream to an SSE server breaks, the MCP library opens a
 * new one without a handshake. But the server takes each stream for a new client, and many servers don't
 * answer a client before its handshake.
 */
export function withRepeatedHandshake(ask: FetchLike): FetchLike {
  let greeting: string[] = []
  /** The address for messages to the server. Each stream has a new one. */
  let address: string | undefined
  let greeted: Promise<void> | undefined

  async function greet(url: string | URL, init: RequestInit): Promise<void> {
    for (const body of greeting) await (await ask(url, { ...init, body })).text()
  }

  return async (url, init) => {
    if (init?.method !== 'POST' || typeof init.body !== 'string') return ask(url, init)
    const message = parseJson(init.body)
    const method = isRecord(message) ? message.method : undefined
    if (GREETING.includes(method)) {
      greeting = method === 'initialize' ? [init.body] : [...greeting, init.body]
      address = String(url)
      return ask(url, init)
    }
    if (address !== String(url)) {
      address = String(url)
      greeted = greet(url, init).catch((error: unknown) => {
        address = undefined
        throw error
      })
    }
    await greeted
    return ask(url, init)
  }
}
