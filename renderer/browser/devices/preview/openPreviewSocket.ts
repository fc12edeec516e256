import { remoteServers } from '../../../remote/servers/state.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'

/** How long to wait for a socket to open. */
export const PREVIEW_OPEN_MS = 30_000

export type OpenSocket = (url: string) => Promise<WebSocket>

/**
 * Opens a socket, but rejects as soon as `signal` aborts. The call of `open` can't be stopped, so a socket
 * that still opens afterwards is closed immediately.
 */
export async function openSocketAbortable(
  url: string,
  signal: AbortSignal,
  open: OpenSocket,
): Promise<WebSocket> {
  signal.throwIfAborted()
  const opening = open(url)
  let cancel = () => {}
  const cancelled = new Promise<never>((_, reject) => {
    // Reject with the signal's own reason, even if it isn't an Error.
    cancel = () => reject(signal.reason as Error)
    signal.addEventListener('abort', cancel, { once: true })
  })
  try {
    const socket = await Promise.race([opening, cancelled])
    socket.binaryType = 'arraybuffer'
    return socket
  } catch (error) {
    opening.then(
      (socket) => socket.close(),
      () => undefined,
    )
    throw error
  } finally {
    signal.removeEventListener('abort', cancel)
  }
}

/** Opens the socket over the connection to the thread's host, whichever type it has. */
export const openDevicePreviewSocket: OpenSocket = async (url) => {
  const socket = await remoteServers.getState().socketFactory(url)
  // Some connections use their own kind of socket, which supports only text, so it can't transfer video.
  const { binaryType, addEventListener, send } = socket as Partial<WebSocket>
  if (binaryType && addEventListener && send) return socket
  socket.close()
  throw new RemoteRequestError(
    'This client cannot open a device-preview stream.',
    501,
    'device_preview_unavailable',
  )
}
