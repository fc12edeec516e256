import { RemoteRequestError } from '../../../runtime/client/errors.ts'

/** Creates the message that allows the host to send more data. */
export const devicePreviewCreditMessage = (bytes: number, packets: number): string =>
  JSON.stringify({ type: 'device-preview-credit', version: 1, bytes, packets })

export const devicePreviewStreamClosedError = (): RemoteRequestError =>
  new RemoteRequestError(
    'Device-preview stream closed. Reopen the preview.',
    503,
    'device_preview_unavailable',
  )

const encoder = new TextEncoder()

/** Returns -1 if the message is neither text nor binary. */
export function messageByteLength(message: unknown): number {
  if (typeof message === 'string') return encoder.encode(message).byteLength
  return message instanceof ArrayBuffer ? message.byteLength : -1
}
