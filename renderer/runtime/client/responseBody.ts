import { t } from '../../frame/text/t.ts'
import { isGatewayFailure, RemoteRequestError } from './errors.ts'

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
    const isPage = response.headers.get('content-type')?.includes('text/html') || trimmed.startsWith('<')
    const message = response.ok && isPage ? htmlInsteadOfApi : explainStatus(response.status)
    throw new RemoteRequestError(message, response.status, 'invalid_response', { cause })
  }
}

/** For an answer that isn't the host's own: a proxy or tunnel on the way says little more than its status. */
export function explainStatus(status: number): string {
  if (status === 413) return t('This is too large for the host, or for a proxy on the way to it.')
  if (isGatewayFailure(status)) return t('remote.server.unreachable')
  return t(
    "The host's answer can't be read (status {status}). A proxy on the way may have refused the request.",
    {
      status,
    },
  )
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
