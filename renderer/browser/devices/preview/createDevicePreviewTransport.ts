/*
 * Lets the viewer reach only a fixed set of preview endpoints. Each request is first checked
 * against the preview's address and device, then its path is mapped to a named resource or socket
 * kind, and the call runs on a client that still points to the same host. The viewer's own address
 * isn't passed on; the client gets the preview and the resource instead.
 */
import type { DevicePreview } from '../../../contracts/records/hosts/device.ts'
import type { DevicePreviewResource } from '../../../runtime/client/devices.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import { withThreadDeviceClient } from '../deviceClient.ts'
import { openDevicePreviewRelaySocket } from './openDevicePreviewRelaySocket.ts'
import { openDevicePreviewStream } from './openDevicePreviewStream.ts'

/**
 * The functions through which the device viewer reaches the host. They only work for one preview, and only
 * until it is closed.
 */
export type DevicePreviewTransport = {
  fetch(input: string | URL | Request, init?: Pick<RequestInit, 'method' | 'signal'>): Promise<Response>
  createWebSocket(url: string | URL, signal?: AbortSignal): Promise<WebSocket>
}

/** The host that provides the preview, and the thread's id there. */
export type PreviewHost = { threadId: string; hostThreadId: string; client: RemoteHostClient }

export function createDevicePreviewTransport(
  host: PreviewHost,
  preview: DevicePreview,
  signal: AbortSignal,
): DevicePreviewTransport {
  const { hostThreadId } = host
  const { platform, clientDeviceId } = preview
  // Trailing slashes are removed so that `pathBelow` can append exactly one, and the paths it
  // returns start with one.
  const base = new URL(host.client.devicePreviewBaseUrl(hostThreadId, preview).replace(/\/+$/, ''))
  // Aborts when either the preview closes or the single request is cancelled, and throws at once
  // if that has already happened.
  const withSignal = (further: AbortSignal | null | undefined) => {
    const both = further ? AbortSignal.any([signal, further]) : signal
    both.throwIfAborted()
    return both
  }
  const ask = <Result>(call: (client: RemoteHostClient) => Promise<Result>) =>
    withPreviewHost(host, signal, call)

  return {
    async fetch(input, init) {
      const request = input instanceof Request ? input : undefined
      const until = withSignal(init?.signal ?? request?.signal)
      const method = init?.method ?? request?.method ?? 'GET'
      // A refused method or path is answered with a response, but a bad address or device makes
      // `pathBelow` throw, so the promise rejects.
      if (method.toUpperCase() !== 'GET') return new Response(null, { status: 403 })

      const path = pathBelow(base, input instanceof Request ? input.url : String(input), clientDeviceId)
      const helper = `/helper/${encodeURIComponent(clientDeviceId)}`
      // The viewer fetches the iOS video like a file, but it arrives over a socket, so the stream
      // is wrapped in a response.
      if (platform === 'ios' && path === `${helper}/stream.avcc`) {
        const url = await ask((client) =>
          client.devicePreviewSocketUrl(hostThreadId, preview, 'ios-video', until),
        )
        return openDevicePreviewStream(url, until)
      }
      // `/api` exists on both platforms but maps to a different resource on each; `/api/devices`
      // gives 404 on iOS.
      const resources: Record<string, DevicePreviewResource | undefined> =
        platform === 'ios'
          ? { '/api': 'ios-api', [`${helper}/config`]: 'ios-config' }
          : { '/api': 'android-api', '/api/devices': 'android-devices' }
      const resource = resources[path]
      if (!resource) return new Response(null, { status: 404 })
      return ask((client) => client.devicePreviewMetadata(hostThreadId, preview, resource, until))
    },

    async createWebSocket(url, further) {
      const until = withSignal(further)
      const path = pathBelow(base, String(url), clientDeviceId, { isSocket: true })
      if (path !== (platform === 'ios' ? '/helper/ws' : '/ws')) {
        const message = 'This device-preview socket is unavailable.'
        throw new RemoteRequestError(message, 403, 'invalid_device_preview_channel')
      }
      // On iOS a view-only preview gets no socket at all. On Android it does, and the relay drops
      // the input instead.
      const allowsInput = preview.access === 'control'
      if (platform === 'ios' && !allowsInput) {
        throw new RemoteRequestError('Device input requires control consent.', 403, 'device_control_denied')
      }
      const address = await ask((client) =>
        client.devicePreviewSocketUrl(hostThreadId, preview, platform, until),
      )
      return openDevicePreviewRelaySocket(address, until, allowsInput)
    },
  }
}

/**
 * Runs a call on the host of an open preview. Rejects if the thread has moved to another host since the
 * preview was opened.
 */
export function withPreviewHost<Result>(
  { threadId, hostThreadId, client }: PreviewHost,
  signal: AbortSignal,
  call: (client: RemoteHostClient) => Promise<Result>,
): Promise<Result> {
  signal.throwIfAborted()
  return withThreadDeviceClient(threadId, (lent, id) => {
    if (lent.endpoint !== client.endpoint || id !== hostThreadId) {
      throw new RemoteRequestError('The device-preview host changed.', 410, 'device_preview_expired')
    }
    // Checked again, because the preview may have been closed before the client was lent.
    signal.throwIfAborted()
    return call(lent)
  })
}

/**
 * Returns the path of an address relative to the preview's address. Throws if the address isn't below the
 * preview's, or belongs to another device.
 */
function pathBelow(base: URL, address: string, device: string, { isSocket = false } = {}): string {
  const url = URL.canParse(address) ? new URL(address) : undefined
  // Only the first `http` is replaced, so `http:` becomes `ws:` and `https:` becomes `wss:`.
  const scheme = isSocket ? base.protocol.replace('http', 'ws') : base.protocol
  // The slash after the base path matters: with the base `/p1`, `/p10/api` must not match. The
  // fragment is looked for in the raw text, since `URL.hash` is empty for a bare `#` at the end.
  const isInside =
    url?.protocol === scheme &&
    url.host === base.host &&
    url.pathname.startsWith(`${base.pathname}/`) &&
    !url.username &&
    !url.password &&
    !address.includes('#')
  if (!isInside) throw refusal('The device-preview endpoint is invalid.')

  const allowed: Record<string, string> = { device, ...(isSocket && { 'frame-meta': '1' }) }
  const query = [...url.searchParams]
  // A repeated key makes the set smaller than the list: `device=d1&device=d1` gives 1 and 2, so it
  // is refused. An address without a query passes.
  const isAboutDevice =
    new Set(query.map(([key]) => key)).size === query.length &&
    query.every(([key, value]) => Object.hasOwn(allowed, key) && allowed[key] === value)
  if (!isAboutDevice) throw refusal('The device-preview target is invalid.')
  return url.pathname.slice(base.pathname.length)
}

const refusal = (message: string) => new RemoteRequestError(message, 400, 'invalid_device_preview_resource')
