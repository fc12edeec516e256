import type { IncomingMessage } from 'node:http'
import { HostError } from './hostError.ts'
import type { Session } from './session.ts'

/** The most that a route takes. */
export type BodySize = `${number} ${'KB' | 'MB'}`

export function bytesOf(size: BodySize): number {
  const [count, unit] = size.split(' ')
  return Number(count) * (unit === 'MB' ? 1024 * 1024 : 1024)
}

/** Beyond this a client's requests are taken one at a time. */
const MAX_HELD_BYTES = 32 * 1024 * 1024

/** Counts what the unfinished requests of each client hold in memory. */
export type HeldBytes = Map<string, number>

/** The pieces of a body as they come, with an error once there are too many. */
export async function* readLimited(request: IncomingMessage, maxBytes: number): AsyncGenerator<Buffer> {
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw tooLarge()
    yield chunk
  }
}

/** Told before anything is read: refused on its way, the sender would hear of a broken connection instead. */
export function refuseTooLarge(request: IncomingMessage, maxBytes: number): void {
  if (Number(request.headers['content-length']) > maxBytes) throw tooLarge()
}

export async function readText(
  request: IncomingMessage,
  maxBytes: number,
  { id }: Session,
  held: HeldBytes,
): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  const count = (bytes: number) => {
    const all = (held.get(id) ?? 0) + bytes
    if (all > 0) held.set(id, all)
    else held.delete(id)
    return all
  }
  try {
    for await (const chunk of readLimited(request, maxBytes)) {
      size += chunk.length
      if (count(chunk.length) > Math.max(MAX_HELD_BYTES, size)) {
        throw new HostError(429, 'too_many_requests', 'This client sends too much at once. Try again.')
      }
      chunks.push(chunk)
    }
    return Buffer.concat(chunks).toString('utf8')
  } finally {
    count(-size)
  }
}

export const tooLarge = () => new HostError(413, 'body_too_large', 'The request is too large.')
