import type { HttpBridgeFacade, HttpBridgePort } from '../../renderer/contracts/wire/httpBridge.ts'
import type { WindowLink } from './openLink.ts'

type PortListener = Parameters<HttpBridgeFacade['onRemoteHttpBridgePort']>[0]

/**
 * Gives the client a message port for each HTTP request. The port's messages are passed on to the desktop
 * shell, which sends the request.
 */
export function bridgePorts(link: WindowLink): Omit<HttpBridgeFacade, 'remoteHttpBridgeVersion'> {
  const ports = new Map<string, (event: Event) => void>()
  const listeners = new Set<PortListener>()
  link.onFrame = (data) => ports.get(data.requestId)?.(new MessageEvent('message', { data }))
  link.onLost = () => ports.forEach((deliver) => deliver(new Event('close')))

  /** Creates an object like a `MessagePort`. Real ones don't report that the other side has closed. */
  function createPort(requestId: string): HttpBridgePort {
    const target = new EventTarget()
    let early: Event[] | undefined = []
    ports.set(requestId, (event) => (early ? early.push(event) : target.dispatchEvent(event)))
    return {
      addEventListener: (type: string, listener: unknown) =>
        target.addEventListener(type, listener as EventListener),
      start() {
        // Deliver the message later, like a real port, because the caller may still be adding listeners.
        queueMicrotask(() => {
          const events = early ?? []
          early = undefined
          for (const event of events) target.dispatchEvent(event)
        })
      },
      postMessage: (frame) => link.post({ kind: 'frame', frame }),
      close: () => void ports.delete(requestId),
    }
  }

  return {
    async openRemoteHttpBridge(request) {
      const { requestId } = request
      const port = createPort(requestId)
      try {
        const { generation } = await link.call<{ generation: number }>('openRemoteHttpBridge', request)
        for (const listener of listeners) listener({ requestId, generation }, port)
        return { generation }
      } catch (error) {
        port.close()
        throw error
      }
    },
    cancelRemoteHttpBridge: async ({ requestId }) =>
      link.post({ kind: 'frame', frame: { kind: 'cancel', requestId } }),
    onRemoteHttpBridgePort(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
