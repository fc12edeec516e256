/**
 * A socket to a host, which runs either in this page or in a worker. Handlers may be set after its creation.
 */
export interface SocketHandle {
  onopen: (() => void) | null
  onmessage: ((message: { data: unknown }) => void) | null
  onclose: ((close: { code: number; reason: string }) => void) | null
  send(text: string): void
  close(): void
}

export function openDirectSocket(url: string): SocketHandle {
  const socket = new WebSocket(url)
  const handle: SocketHandle = {
    onopen: null,
    onmessage: null,
    onclose: null,
    send: (text) => socket.send(text),
    close: () => socket.close(),
  }
  socket.onopen = () => handle.onopen?.()
  socket.onmessage = ({ data }) => handle.onmessage?.({ data })
  socket.onclose = ({ code, reason }) => handle.onclose?.({ code, reason })
  return handle
}
