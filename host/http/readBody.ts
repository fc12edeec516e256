import type { IncomingMessage } from 'node:http'
import { HostError } from './hostError.ts'

/** The most that a route takes. */
export type BodySize = `${number} ${'KB' | 'MB'}`

export function bytesOf(size: BodySize): number {
  const [count, unit] = size.split(' ')
  return Number(count) * (unit === 'MB' ? 1024 * 1024 : 1024)
}

/** Beyond this a client's bodies are taken one at a time. */
const MAX_HELD_BYTES = 32 * 1024 * 1024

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
  countHeld: (bytes: number) => number,
): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  try {
    for await (const chunk of readLimited(request, maxBytes)) {
      size += chunk.length
      if (countHeld(chunk.length) > Math.max(MAX_HELD_BYTES, size)) throw tooMuch()
      chunks.push(chunk)
    }
    return Buffer.concat(chunks).toString('utf8')
  } finally {
    countHeld(-size)
  }
}

export const tooMuch = () =>
  new HostError(429, TOO_MUCH, 'This client asks for too much at once. Try again in a moment.')
export const TOO_MUCH = 'too_many_requests'

export const tooLarge = () => new HostError(413, 'body_too_large', 'The request is too large.')
