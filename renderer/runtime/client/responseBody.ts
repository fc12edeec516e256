import { RemoteRequestError } from './errors.ts'

const htmlInsteadOfApi =
  'That endpoint returned the app HTML instead of the desktop API. Use the desktop API endpoint shown in Remote Access settings, not the web app URL.'

/** Reads a body without ever holding more than `limit` bytes of it. */
export async function readBodyWithLimit(response: Response, limit: number): Promise<Uint8Array<ArrayBuffer>> {
  if (Number(response.headers.get('content-length')) > limit) {
    await discardBody(response)
    throw bodyTooLarge()
  }
  if (!response.body) {
    const whole = new Uint8Array(await response.arrayBuffer())
    if (whole.byteLength > limit) throw bodyTooLarge()
    return whole
  }
  const chunks: Uint8Array[] = []
  let size = 0
  const reader = response.body.getReader()
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return joinBytes(chunks, size)
      size += value.byteLength
      if (size > limit) {
        await reader.cancel().catch(() => undefined)
        throw bodyTooLarge()
      }
      chunks.push(value)
    }
  } finally {
    reader.releaseLock()
  }
}

/** Ends the transfer of a body that nobody reads, which would otherwise hold its connection. */
export async function discardBody(response: Response): Promise<void> {
  await response.body?.cancel().catch(() => undefined)
}

export function parseRemoteJsonBody(text: string, response: Response): unknown {
  const trimmed = text.trim()
  if (trimmed === '') return {}
  try {
    return JSON.parse(trimmed)
  } catch (cause) {
    const isHtml = response.headers.get('content-type')?.includes('text/html') || trimmed.startsWith('<')
    const message = isHtml ? htmlInsteadOfApi : 'Remote request failed.'
    throw new RemoteRequestError(message, response.status, 'invalid_response', { cause })
  }
}

function joinBytes(chunks: readonly Uint8Array[], size: number): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(size)
  let offset = 0
  for (const chunk of chunks) {
    joined.set(chunk, offset)
    offset += chunk.byteLength
  }
  return joined
}

class BodyTooLargeError extends Error {
  override name = 'BodyTooLargeError'
}

function bodyTooLarge(): Error {
  return new BodyTooLargeError('response body too large')
}

/** Asking again would only bring the same body. */
export function isBodyTooLarge(error: unknown): boolean {
  return error instanceof Error && (error instanceof BodyTooLargeError || isBodyTooLarge(error.cause))
}
