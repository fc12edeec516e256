import * as z from 'zod'
import { bytes, lazy, nonEmpty, text } from '../kit.ts'

/*
 * A desktop window sends its requests through the shell, which can check a host's certificate. Each request
 * has its own message port. In both directions, the sender may only send as many body bytes as the receiver
 * has granted.
 */

export const HTTP_BRIDGE_VERSION = 3
/**
 * Maximum number of body bytes that one side may send before the other side has confirmed that it read any.
 */
export const HTTP_BRIDGE_WINDOW_BYTES = 4 * 1024 * 1024
export const HTTP_BRIDGE_CHUNK_BYTES = 256 * 1024
/** Maximum size of all names and values of the headers together. */
export const HTTP_BRIDGE_HEADER_BUDGET = 64 * 1024

export const HTTP_BRIDGE_ERROR_CODES = [
  'cancelled',
  'overloaded',
  'certificate_fingerprint_mismatch',
  'network',
  'timeout',
  'invalid_request',
  'protocol',
] as const
export type HttpBridgeErrorCode = (typeof HTTP_BRIDGE_ERROR_CODES)[number]

export interface HttpBridgeOpenRequest {
  requestId: string
  url: string
  method: string
  headers: Record<string, string>
  hasBody: boolean
  bodyBytes: number
  /** Null accepts any certificate that the system trusts. */
  certFingerprint?: string | null
}

const about = { v: z.literal(HTTP_BRIDGE_VERSION), requestId: nonEmpty, generation: z.int().min(0) }

/** The frames that the shell sends to the window. */
export const HttpBridgeFrameSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({
      ...about,
      kind: z.literal('head'),
      status: z.int().min(100).max(599),
      statusText: text.max(1024),
      headers: z.record(nonEmpty, text),
    }),
    z.object({
      ...about,
      kind: z.literal('upload-grant'),
      bytes: z.int().min(1).max(HTTP_BRIDGE_WINDOW_BYTES),
    }),
    z.object({ ...about, kind: z.literal('chunk'), data: bytes }),
    z.object({ ...about, kind: z.literal('end') }),
    z.object({
      ...about,
      kind: z.literal('error'),
      code: z.enum(HTTP_BRIDGE_ERROR_CODES),
      message: text.max(512),
    }),
  ]),
)
export type HttpBridgeFrame = z.infer<typeof HttpBridgeFrameSchema>

export function isRemoteHttpBridgeFrame(value: unknown): value is HttpBridgeFrame {
  return HttpBridgeFrameSchema.safeParse(value).success
}

/** The frames that the window sends to the shell. Each is sent with `v` and `requestId`. */
export type HttpBridgeWindowFrame =
  | { kind: 'upload-chunk'; data: Uint8Array }
  | { kind: 'upload-end' }
  | { kind: 'credit'; bytes: number }
  | { kind: 'cancel' }

/** The functions of a `MessagePort` that the bridge uses. */
export interface HttpBridgePort {
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void
  addEventListener(type: 'close', listener: () => void): void
  start(): void
  postMessage(frame: HttpBridgeWindowFrame & { v: number; requestId: string }): void
  close(): void
}

/** The functions of the desktop shell with which a window sends its requests through the shell. */
export interface HttpBridgeFacade {
  remoteHttpBridgeVersion: number
  openRemoteHttpBridge: (request: HttpBridgeOpenRequest) => Promise<{ generation: number }>
  cancelRemoteHttpBridge: (request: { requestId: string }) => Promise<unknown>
  onRemoteHttpBridgePort: (
    listener: (descriptor: { requestId: string; generation: number }, port: HttpBridgePort) => void,
  ) => () => void
}
