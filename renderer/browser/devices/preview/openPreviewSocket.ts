import { remoteServers } from '../../../remote/servers/state.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'

/** Until a socket is open. */
export const PREVIEW_OPEN_MS = 30_000

export type OpenSocket = (url: string) => Promise<WebSocket>

/** The opener can't be stopped: a socket that comes after the cancellation is closed at once. */
export async function openSocketAbortable(
  url: string,
  signal: AbortSignal,
  open: OpenSocket,
): Promise<WebSocket> {
  signal.throwIfAborted()
  const opening = open(url)
  let cancel = () => {}
  const cancelled = new Promise<never>((_, reject) => {
    // As the signal's owner gave it, also where that is no error.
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

/** Over whichever road leads to the thread's host. */
export const openDevicePreviewSocket: OpenSocket = async (url) => {
  const socket = await remoteServers.getState().socketFactory(url)
  // A policy may have its own kind of socket, which carries texts only.
  const { binaryType, addEventListener, send } = socket as Partial<WebSocket>
  if (binaryType && addEventListener && send) return socket
  socket.close()
  throw new RemoteRequestError(
    'This client cannot open a device-preview stream.',
    501,
    'device_preview_unavailable',
  )
}
