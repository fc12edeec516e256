import * as z from 'zod'
import { lazy, nonEmpty, text, textUnits } from '../kit.ts'

/*
 * A host that can't be reached from outside keeps a connection to a relay. The relay forwards requests and
 * web sockets to the host and returns its answers. To a client, such a host has an ordinary address below
 * `/s/<server id>`.
 */

export const RELAY_PROTOCOL_VERSION = 3

const MAX_CHANNEL_ID_BYTES = 128
const BINARY_FRAME_KIND = 1

const httpsOrigin = lazy(() =>
  text.refine(
    (value) => URL.canParse(value) && new URL(value).protocol === 'https:' && new URL(value).origin === value,
    'Expected a canonical HTTPS origin.',
  ),
)
const channelId = lazy(() => text.refine(isValidRelayChannelId, 'Invalid relay binary channel id.'))
const hostPath = lazy(() => text.startsWith('/'))
const httpStatus = lazy(() => z.int().min(100).max(599))
const headers = lazy(() => z.record(text, text))
const clientId = lazy(() => textUnits(1, 128).optional())

/** The port forward to which a request or socket belongs. */
export const RelayForwardTargetSchema = lazy(() =>
  z.object({
    forwardId: text.regex(/^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/),
    origin: httpsOrigin,
  }),
)
export type RelayForwardTarget = z.infer<typeof RelayForwardTargetSchema>

/** The web address at which a relay serves the ports that a host forwards. */
export const RelayForwardOriginSchema = lazy(() =>
  z.object({ baseUrl: httpsOrigin, ownerId: text.regex(/^[\da-f]{24}$/) }),
)
export type RelayForwardOrigin = z.infer<typeof RelayForwardOriginSchema>

const socketData = lazy(() => z.object({ t: z.literal('ws-data'), id: nonEmpty, data: text }))
const socketClose = lazy(() => z.object({ t: z.literal('ws-close'), id: nonEmpty, reason: text.optional() }))

export const RelayHostMessageSchema = lazy(() => {
  // The map of headers has only one value for each name, so cookies are sent separately.
  const head = { id: nonEmpty, status: httpStatus, headers, setCookies: z.array(text).optional() }
  return z.discriminatedUnion('t', [
    z.object({
      t: z.literal('register'),
      protocolVersion: z.literal(RELAY_PROTOCOL_VERSION),
      serverId: nonEmpty,
      secret: nonEmpty,
      /**
       * A secret of 32 bytes in base64url. The last character only encodes four bits, so just 16 characters
       * are possible there.
       */
      originSecret: text.regex(/^[\w-]{42}[AEIMQUYcgkosw048]$/).optional(),
      label: nonEmpty.optional(),
    }),
    z.object({ t: z.literal('res'), ...head, body: text }),
    z.object({ t: z.literal('req-error'), id: nonEmpty, message: text }),
    z.object({ t: z.literal('res-open'), ...head }),
    z.object({ t: z.literal('res-chunk'), id: nonEmpty, body: text }),
    z.object({ t: z.literal('res-end'), id: nonEmpty, error: text.optional() }),
    socketData,
    socketClose,
  ])
})
export type RelayHostMessage = z.infer<typeof RelayHostMessageSchema>

export const RelayServerMessageSchema = lazy(() => {
  const forward = RelayForwardTargetSchema.optional()
  return z.discriminatedUnion('t', [
    z.object({
      t: z.literal('registered'),
      serverId: nonEmpty,
      publicUrl: z.url(),
      forwardOrigin: RelayForwardOriginSchema.optional(),
      httpStreaming: z.literal(true).optional(),
    }),
    z.object({
      t: z.literal('req'),
      id: nonEmpty,
      method: nonEmpty,
      path: hostPath,
      headers,
      forward,
      body: text.optional(),
      clientId,
    }),
    z.object({ t: z.literal('req-cancel'), id: nonEmpty }),
    z.object({
      t: z.literal('ws-open'),
      id: channelId,
      path: hostPath,
      forward,
      cookie: text.optional(),
      clientId,
    }),
    socketData,
    socketClose,
  ])
})
export type RelayServerMessage = z.infer<typeof RelayServerMessageSchema>

/** Parses the path of a relayed host's address. Null for a direct address. */
export function parseRelayServerPath(path: string): { serverId: string; path: string } | null {
  const [, encodedId, rest] = /^\/s\/([^/]+)(\/.*)?$/s.exec(path) ?? []
  if (encodedId === undefined) return null
  try {
    const serverId = decodeURIComponent(encodedId)
    return serverId === '' ? null : { serverId, path: rest ?? '/' }
  } catch {
    return null
  }
}

/** Encodes one binary message of a tunnelled socket: kind, length of the channel id, channel id, payload. */
export function encodeRelayBinaryFrame(id: string, payload: Uint8Array): Uint8Array {
  const name = new TextEncoder().encode(id)
  if (!isValidChannelName(id, name)) throw new Error('Invalid relay binary channel id.')
  const frame = new Uint8Array(3 + name.length + payload.length)
  frame.set([BINARY_FRAME_KIND, name.length >> 8, name.length & 0xff])
  frame.set(name, 3)
  frame.set(payload, 3 + name.length)
  return frame
}

export function isValidRelayChannelId(id: string): boolean {
  return isValidChannelName(id, new TextEncoder().encode(id))
}

/**
 * Whether the id is short enough, and the same after it was encoded as UTF-8 and decoded again. Half of a
 * surrogate pair would become another character.
 */
function isValidChannelName(id: string, name: Uint8Array): boolean {
  return (
    name.length > 0 &&
    name.length <= MAX_CHANNEL_ID_BYTES &&
    new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(name) === id
  )
}
