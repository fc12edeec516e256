import { t } from '../../frame/text/t.ts'
import { isGatewayFailure, RemoteRequestError } from './errors.ts'

const htmlInsteadOfApi =
  'That endpoint returned the app HTML instead of the desktop API. Use the desktop API endpoint shown in Remote Access settings, not the web app URL.'

/** Reads a response body. Throws once it exceeds `limit` bytes, so that it can't fill the memory. */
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

/** Cancels the transfer of an unused body, which would otherwise occupy its connection. */
export async function discardBody(response: Response): Promise<void> {
  await response.body?.cancel().catch(() => undefined)
}

/** An id in the page of the client, which the user may have paired with instead of a host's API. */
const OWN_PAGE = 'quorvane-boot'

export function parseRemoteJsonBody(text: string, response: Response): unknown {
  const trimmed = text.trim()
  const isPage = response.headers.get('content-type')?.includes('text/html') || trimmed.startsWith('<')
  // Hosts never answer with a page. The sign-in page of a hotel's network does, and its status is 200. That
  // counts as no connection, so that requests are repeated and the host is shown as offline.
  if (response.ok && isPage && !trimmed.includes(OWN_PAGE)) {
    const message = t(
      'Another page answered instead of the host. If this network asks you to sign in, do that first.',
    )
    throw new RemoteRequestError(message, 0, 'network')
  }
  if (trimmed === '') return {}
  try {
    return JSON.parse(trimmed)
  } catch (cause) {
    const message = response.ok && isPage ? htmlInsteadOfApi : explainStatus(response.status)
    throw new RemoteRequestError(message, response.status, 'invalid_response', { cause })
  }
}

/**
 * Returns the message for a response that the host didn't send itself. Proxies and tunnels report little more
 * than a status.
 */
export function explainStatus(status: number): string {
  if (status === 413) return t('This is too large for the host, or for a proxy in between.')
  if (isGatewayFailure(status)) return t('remote.server.unreachable')
  return t(
    "The host's answer can't be read (status {status}). A proxy in between may have rejected the request.",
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

/** Whether the body exceeded the limit, so that a retry would fail, too. */
export function isBodyTooLarge(error: unknown): boolean {
  return error instanceof Error && (error instanceof BodyTooLargeError || isBodyTooLarge(error.cause))
}
