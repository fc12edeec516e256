import { lazy } from '../../contracts/kit.ts'
import * as z from 'zod'
import {
  DeviceActionResultSchema,
  DeviceFrameSchema,
  DeviceInspectionSchema,
  DeviceInventorySchema,
  DevicePreviewSchema,
  DevicePreviewTicketSchema,
  DeviceSessionSchema,
  type DeviceActionRequest,
  type DeviceActionResult,
  type DeviceAttachRequest,
  type DeviceFrame,
  type DeviceInspection,
  type DeviceInventory,
  type DevicePlatform,
  type DevicePreview,
  type DeviceSession,
} from '../../contracts/records/hosts/device.ts'
import { abortFailure } from './abort.ts'
import { apiPath, withQuery } from './apiPath.ts'
import { HostEnvironments } from './environments.ts'
import { RemoteRequestError } from './errors.ts'

export type DevicePreviewResource = 'ios-api' | 'ios-config' | 'android-api' | 'android-devices'
export type DevicePreviewChannel = 'ios' | 'ios-video' | 'android'

const PreviewRequestSchema = lazy(() => z.object({ version: z.literal(1), generation: z.number() }))
const AdoptedSessionSchema = lazy(() => z.looseObject({ session: DeviceSessionSchema.nullish() }))

/**
 * Answers of the tools that stream a simulator's screen. Only the device viewer uses their content, so just
 * check the basic type.
 */
const previewMetadata = {
  'ios-api': z.looseObject({}),
  'ios-config': z.looseObject({}),
  'android-api': z.looseObject({}),
  'android-devices': z.union([z.array(z.unknown()), z.looseObject({})]),
} satisfies Record<DevicePreviewResource, z.ZodType>

/** Requests for simulators and devices that threads can use, including live previews. */
export class HostDevices extends HostEnvironments {
  deviceInventory(signal?: AbortSignal): Promise<DeviceInventory> {
    return this.ask({
      path: '/api/devices',
      signal,
      record: DeviceInventorySchema,
      label: 'device inventory',
    })
  }

  attachDevice(threadId: string, request: DeviceAttachRequest): Promise<DeviceSession> {
    const path = apiPath`/api/threads/${threadId}/devices`
    return this.ask({
      method: 'POST',
      path,
      body: request,
      record: DeviceSessionSchema,
      label: 'device session',
    })
  }

  /** Creates a simulator of a foldable device. */
  createDuoDevice(): Promise<DeviceInventory> {
    return this.ask({
      method: 'POST',
      path: '/api/devices/duo',
      mutation: true,
      record: DeviceInventorySchema,
      label: 'device inventory',
    })
  }

  /** Takes over the device session that the thread's agent has opened, if there is one. */
  async adoptDeviceSession(threadId: string): Promise<DeviceSession | undefined> {
    const path = apiPath`/api/threads/${threadId}/devices/adopt`
    const request = { method: 'POST', path, mutation: true } as const
    const answer = await this.ask({ ...request, record: AdoptedSessionSchema, label: 'device session' })
    return answer.session ?? undefined
  }

  deviceFrame(threadId: string, sessionId: string, signal?: AbortSignal): Promise<DeviceFrame> {
    const path = apiPath`/api/threads/${threadId}/devices/${sessionId}/frame`
    return this.ask({ path, signal, record: DeviceFrameSchema, label: 'device frame' })
  }

  inspectDevice(threadId: string, sessionId: string, signal?: AbortSignal): Promise<DeviceInspection> {
    const path = apiPath`/api/threads/${threadId}/devices/${sessionId}/accessibility`
    return this.ask({ path, signal, record: DeviceInspectionSchema, label: 'device inspection' })
  }

  deviceAction(
    threadId: string,
    sessionId: string,
    action: DeviceActionRequest,
  ): Promise<DeviceActionResult> {
    return this.ask({
      method: 'POST',
      path: apiPath`/api/threads/${threadId}/devices/${sessionId}/actions`,
      body: action,
      mutation: true,
      record: DeviceActionResultSchema,
      label: 'device action',
    })
  }

  detachDevice(threadId: string, sessionId: string): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/devices/${sessionId}/detach` })
  }

  async openDevicePreview(
    threadId: string,
    sessionId: string,
    request: z.infer<typeof PreviewRequestSchema>,
    signal?: AbortSignal,
  ): Promise<DevicePreview> {
    return this.ask({
      method: 'POST',
      path: previewPath(threadId, sessionId),
      body: PreviewRequestSchema.parse(request),
      signal,
      record: DevicePreviewSchema,
      label: 'device preview',
    })
  }

  async renewDevicePreview(
    threadId: string,
    preview: DevicePreview,
    signal?: AbortSignal,
  ): Promise<DevicePreview> {
    const renewed = await this.ask({
      method: 'POST',
      path: `${previewPath(threadId, preview.sessionId)}/renew`,
      body: { version: 1, previewId: preview.id },
      signal,
      record: DevicePreviewSchema,
      label: 'device preview renewal',
    })
    if (previewIdentity.every((member) => renewed[member] === preview[member])) return renewed
    throw new RemoteRequestError('The device-preview owner changed.', 410, 'device_preview_expired')
  }

  closeDevicePreview(threadId: string, preview: DevicePreview): Promise<void> {
    return this.tell({
      path: `${previewPath(threadId, preview.sessionId)}/close`,
      body: { version: 1, previewId: preview.id },
    })
  }

  /**
   * Returns the base URL under which the device viewer expects the tools that stream a simulator's screen.
   */
  devicePreviewBaseUrl(threadId: string, preview: DevicePreview): string {
    return this.hostUrl(vendorPath(threadId, preview)).href
  }

  /** Describes the simulated device, in the response format that the device viewer expects. */
  async devicePreviewMetadata(
    threadId: string,
    preview: DevicePreview,
    resource: DevicePreviewResource,
    signal?: AbortSignal,
  ): Promise<Response> {
    if (platformOf(resource) !== preview.platform) {
      const message = 'The device-preview resource does not belong to this platform.'
      throw new RemoteRequestError(message, 400, 'invalid_device_preview_resource')
    }
    const device = preview.clientDeviceId
    const metadata = await this.ask({
      path: withQuery(vendorPath(threadId, preview) + resourcePath(resource, device), {
        previewId: preview.id,
        device,
      }),
      signal,
      record: previewMetadata[resource],
      label: 'device preview metadata',
    })
    return Response.json(metadata, { headers: { 'cache-control': 'no-store' } })
  }

  async devicePreviewSocketUrl(
    threadId: string,
    preview: DevicePreview,
    channel: DevicePreviewChannel,
    signal?: AbortSignal,
  ): Promise<string> {
    if (signal?.aborted) throw abortFailure(signal)
    if (platformOf(channel) !== preview.platform) {
      const message = 'The device-preview channel does not belong to this platform.'
      throw new RemoteRequestError(message, 400, 'invalid_device_preview_channel')
    }
    const { ticket, expiresAt } = await this.ask({
      method: 'POST',
      path: `${previewPath(threadId, preview.sessionId)}/websocket-ticket`,
      body: { version: 1, previewId: preview.id, channel },
      signal,
      record: DevicePreviewTicketSchema,
      label: 'device preview connection ticket',
    })
    if (signal?.aborted) throw abortFailure(signal)
    if (this.hostClock.toOwnTime(expiresAt) <= Date.now()) {
      const message = 'The device-preview connection ticket expired.'
      throw new RemoteRequestError(message, 401, 'invalid_device_preview_ticket')
    }
    const url = new URL(this.devicePreviewBaseUrl(threadId, preview) + channelPaths[channel])
    url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:'
    url.searchParams.set('ticket', ticket)
    url.searchParams.set('device', preview.clientDeviceId)
    return url.href
  }
}

const previewIdentity = [
  'id',
  'generation',
  'sessionId',
  'platform',
  'clientDeviceId',
  'access',
] as const satisfies (keyof DevicePreview)[]

const channelPaths: Record<DevicePreviewChannel, string> = {
  'ios-video': '/helper/video-ws',
  ios: '/helper/ws',
  android: '/ws',
}

const platformOf = (name: DevicePreviewResource | DevicePreviewChannel): DevicePlatform =>
  name.startsWith('android') ? 'android' : 'ios'

const previewPath = (threadId: string, sessionId: string) =>
  apiPath`/api/threads/${threadId}/devices/${sessionId}/preview`

function vendorPath(threadId: string, preview: DevicePreview): string {
  const tool = preview.platform === 'ios' ? 'serve-sim' : 'serve-emu'
  return `${previewPath(threadId, preview.sessionId)}/vendor/${tool}`
}

function resourcePath(resource: DevicePreviewResource, clientDeviceId: string): string {
  if (resource === 'ios-config') return apiPath`/helper/${clientDeviceId}/config`
  return resource === 'android-devices' ? '/api/devices' : '/api'
}
