import type { IncomingMessage } from 'node:http'
import { HostError } from './hostError.ts'

/** The maximum size of a request body. */
export type BodySize = `${number} ${'KB' | 'MB'}`

export function bytesOf(size: BodySize): number {
  const [count, unit] = size.split(' ')
  return Number(count) * (unit === 'MB' ? 1024 * 1024 : 1024)
}

/**
 * The most memory that the request bodies of one client may occupy together. A larger body is still accepted
 * if the client sends no other at the same time.
 */
const MAX_HELD_BYTES = 32 * 1024 * 1024

/** Yields the chunks of the body, and throws once they exceed the limit. */
export async function* readLimited(request: IncomingMessage, maxBytes: number): AsyncGenerator<Buffer> {
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw tooLarge()
    yield chunk
  }
}

/**
 * Checks the announced size before reading. A sender that is refused midway would see a broken
 * connection instead of this error.
 */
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
  new HostError(429, TOO_MUCH, 'This client sent too much at once. Try again in a moment.')
export const TOO_MUCH = 'too_many_requests'

export const tooLarge = () => new HostError(413, 'body_too_large', 'The request is too large.')
