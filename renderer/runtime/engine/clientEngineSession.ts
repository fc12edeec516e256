import { doEngineWork } from './doEngineWork.ts'
import {
  ENGINE_PROTOCOL_VERSION,
  type ClientEngineAnswer,
  type ClientEngineRequest,
} from './engineProtocol.ts'

/** Limits the worker's memory if the page stops acknowledging answers. */
const MAX_RETAINED_ANSWERS = 8192

const v = ENGINE_PROTOCOL_VERSION

/** Handles the page's requests in the worker. Returns at most one answer for each. */
export class ClientEngineSession {
  #generation = 0
  readonly #retained = new Set<number>()

  answer(request: ClientEngineRequest | null | undefined): ClientEngineAnswer | undefined {
    if (request?.v !== v) {
      const receivedV: unknown = request?.v
      return { v, type: 'protocol-mismatch', receivedV: typeof receivedV === 'number' ? receivedV : 0 }
    }
    const { generation } = request
    if (request.type === 'reset') {
      this.#retained.clear()
      this.#generation = generation
      return undefined
    }
    if (generation !== this.#generation) return undefined
    if (request.type === 'ack') {
      this.#retained.delete(request.id)
      return undefined
    }
    if (this.#retained.size >= MAX_RETAINED_ANSWERS) return { v, generation, type: 'overflow' }
    const { id, type } = request
    this.#retained.add(id)
    return { v, generation, id, type, ...doEngineWork(request) }
  }
}
