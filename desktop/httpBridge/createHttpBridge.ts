import { Agent } from 'node:http'
import { Agent as SecureAgent } from 'node:https'
import * as z from 'zod'
import { count, flag, nonEmpty, text } from '../../renderer/contracts/kit.ts'
import {
  HTTP_BRIDGE_VERSION,
  type HttpBridgeFrame,
  type HttpBridgeOpenRequest,
  type HttpBridgeWindowFrame,
} from '../../renderer/contracts/wire/httpBridge.ts'
import { bridgeRequest, type Answer } from './bridgeRequest.ts'
import { KEEP_ALIVE, PinnedAgent } from './pinnedAgent.ts'

/**
 * The HTTP requests that the desktop shell sends for one page. They are aborted when the page's connection to
 * the shell closes.
 */
export type HttpBridge = {
  open(request: HttpBridgeOpenRequest): { generation: number }
  take(frame: HttpBridgeWindowFrame & { requestId: string }): void
  close: () => void
}

/** Far more requests than a working client has open. The limit only stops a faulty one. */
const MAX_OPEN_REQUESTS = 256

const OpenRequestSchema = z.object({
  requestId: nonEmpty,
  url: z.url({ protocol: /^https?$/ }),
  method: nonEmpty,
  headers: z.record(text, text),
  hasBody: flag,
  bodyBytes: count,
  certFingerprint: text.nullish(),
})

let lastGeneration = 0

export function createHttpBridge(send: (frame: HttpBridgeFrame) => void): HttpBridge {
  const generation = (lastGeneration += 1)
  const requests = new Map<string, (frame: HttpBridgeWindowFrame) => void>()
  const agents = new Map<string, Agent>()

  /**
   * Returns the connection pool for a request. There is one pool for each certificate fingerprint, because
   * the fingerprint is only checked when a connection is opened.
   */
  function agentFor({ url, certFingerprint: pin }: HttpBridgeOpenRequest): Agent {
    const isPlain = new URL(url).protocol === 'http:'
    const key = isPlain ? 'plain' : `secure ${pin ?? ''}`
    const agent =
      agents.get(key) ??
      (isPlain ? new Agent(KEEP_ALIVE) : pin ? new PinnedAgent(pin) : new SecureAgent(KEEP_ALIVE))
    agents.set(key, agent)
    return agent
  }

  return {
    open(unchecked) {
      const request = OpenRequestSchema.parse(unchecked)
      const { requestId } = request
      if (requests.has(requestId)) throw new Error('This request is open already.')
      const answer = (frame: Answer) => {
        if (frame.kind === 'end' || frame.kind === 'error') requests.delete(requestId)
        send({ v: HTTP_BRIDGE_VERSION, requestId, generation, ...frame })
      }
      if (requests.size < MAX_OPEN_REQUESTS) {
        requests.set(requestId, bridgeRequest(request, agentFor(request), answer))
      } else answer({ kind: 'error', code: 'overloaded', message: 'Too many requests are open.' })
      return { generation }
    },
    take: (frame) => requests.get(frame.requestId)?.(frame),
    close() {
      for (const take of requests.values()) take({ kind: 'cancel' })
      for (const agent of agents.values()) agent.destroy()
    },
  }
}
