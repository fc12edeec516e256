import type { Subscription } from './nativeHost.ts'

/* A desktop window's requests to hosts leave from the shell, which can pin certificates. */

export const REMOTE_HTTP_BRIDGE_VERSION = 3

export type BridgeOpenRequest = {
  requestId: string
  url: string
  method: string
  headers: Record<string, string>
  hasBody: boolean
  bodyBytes: number
  /** SHA-256 in hexadecimal digits. */
  certFingerprint?: string | null
}

export const BRIDGE_ERROR_CODES = [
  'cancelled',
  'overloaded',
  'certificate_fingerprint_mismatch',
  'network',
  'protocol',
] as const
export type BridgeErrorCode = (typeof BRIDGE_ERROR_CODES)[number]

export type BridgeAnswer =
  | { kind: 'head'; status: number; statusText: string; headers: Record<string, string> }
  | { kind: 'upload-grant'; bytes: number }
  | { kind: 'chunk'; data: Uint8Array }
  | { kind: 'end' }
  | { kind: 'error'; code: BridgeErrorCode; message: string }

export type BridgePortDescriptor = { requestId: string; generation: number }

export type BridgeShellFrame = BridgePortDescriptor & { v: 3 } & BridgeAnswer

export type BridgeWindowFrame = { v: 3; requestId: string } & (
  | { kind: 'upload-chunk'; data: Uint8Array }
  | { kind: 'upload-end' }
  | { kind: 'credit'; bytes: number }
  | { kind: 'cancel' }
)

/** Like a `MessagePort`: frames wait until `start`. `close` fires when the shell is out of reach. */
export type BridgePort = {
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void
  addEventListener(type: 'close', listener: () => void): void
  start(): void
  postMessage(frame: BridgeWindowFrame): void
  close(): void
}

export interface RemoteHttpBridgeHost {
  remoteHttpBridgeVersion: number
  openRemoteHttpBridge: (request: BridgeOpenRequest) => Promise<{ generation: number }>
  cancelRemoteHttpBridge: (request: { requestId: string }) => Promise<void>
  onRemoteHttpBridgePort: Subscription<[descriptor: BridgePortDescriptor, port: BridgePort]>
}
