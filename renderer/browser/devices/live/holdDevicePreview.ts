import {
  type DevicePreview,
  type DeviceSession,
  hasDeviceLivePreview,
} from '../../../contracts/records/hosts/device.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { withThreadDeviceClient } from '../deviceClient.ts'
import {
  createDevicePreviewTransport,
  type DevicePreviewTransport,
  type PreviewHost,
  withPreviewHost,
} from '../preview/createDevicePreviewTransport.ts'
import { SESSION_GONE } from '../sessionGone.ts'

const RENEWAL_MS = 20_000

/** The live video of a device's screen, with the address and connection from which to load it. */
export type DevicePreviewState = {
  preview: DevicePreview
  baseUrl: string
  transport: DevicePreviewTransport
}

type Options = {
  threadId: string
  session: DeviceSession
  /** Resolves when the previous preview has closed, so that the workspace never has two open. */
  after: Promise<void>
  onOpen: (state: DevicePreviewState) => void
  onFailure: (message: Message) => void
  /** Called when the host has ended the session. */
  onLost: (error: RemoteRequestError) => void
}

/**
 * Opens the live preview of a device session, and renews it regularly so that it doesn't expire. Returns a
 * function that closes the preview, and resolves once the host has been informed.
 */
export function holdDevicePreview(options: Options): () => Promise<void> {
  const { threadId, session, after } = options
  const ending = new AbortController()
  const { signal } = ending
  let held: { host: PreviewHost; preview: DevicePreview } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  async function open() {
    await after
    if (signal.aborted) return
    await withThreadDeviceClient(threadId, async (client, hostThreadId) => {
      if (!hasDeviceLivePreview(await client.environment())) {
        throw new RemoteRequestError('Live preview is unavailable.', 501, 'device_preview_unavailable')
      }
      if (signal.aborted) return
      const request = { version: 1 as const, generation: session.generation }
      const preview = await client.openDevicePreview(hostThreadId, session.id, request)
      held = { host: { threadId, hostThreadId, client }, preview }
    })
    if (signal.aborted || !held) return
    const { host, preview } = held
    if (!belongsTo(session, preview)) throw expired('The device-preview owner changed.')
    options.onOpen({
      preview,
      baseUrl: host.client.devicePreviewBaseUrl(host.hostThreadId, preview),
      transport: createDevicePreviewTransport(host, preview, signal),
    })
    timer = setTimeout(renew, RENEWAL_MS)
  }

  async function renew() {
    const { host, preview } = held!
    try {
      const renewed = await withPreviewHost(host, signal, (client) =>
        client.renewDevicePreview(host.hostThreadId, preview, signal),
      )
      if (signal.aborted) return
      held = { host, preview: renewed }
      timer = setTimeout(renew, RENEWAL_MS)
    } catch (error) {
      fail(error)
    }
  }

  function fail(error: unknown) {
    if (signal.aborted) return
    const { status, code } = error instanceof RemoteRequestError ? error : { status: 0, code: '' }
    options.onFailure(
      status === 501
        ? msg("This machine doesn't support the live view.")
        : msg("The live view isn't available at the moment."),
    )
    if (SESSION_GONE.includes(status)) {
      options.onLost(new RemoteRequestError(t('The connection to the device has ended.'), status, code))
    }
    void end()
  }

  let closing: Promise<void> | undefined
  const close = async () => {
    await opening
    if (!held) return
    const { host, preview } = held
    // If this fails, the host closes the preview itself when it isn't renewed.
    await host.client.closeDevicePreview(host.hostThreadId, preview).catch(() => undefined)
  }
  function end(): Promise<void> {
    ending.abort()
    clearTimeout(timer)
    return (closing ??= close())
  }
  const opening = open().catch(fail)
  return end
}

const belongsTo = (session: DeviceSession, preview: DevicePreview): boolean =>
  preview.sessionId === session.id &&
  preview.generation === session.generation &&
  preview.platform === session.device.platform &&
  preview.access === session.access

const expired = (message: string) => new RemoteRequestError(message, 410, 'device_preview_expired')
