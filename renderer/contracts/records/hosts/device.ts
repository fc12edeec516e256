import * as z from 'zod'
import { parseUrl } from '../../helpers/parseUrl.ts'
import { flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { declaresCapability, type HostEnvironmentDescriptor } from './hostEnvironment.ts'

/* Simulators and devices that a host makes available to a thread, and the actions on them. */

export const DevicePlatformSchema = lazy(() => z.enum(['ios', 'android']))
export type DevicePlatform = z.infer<typeof DevicePlatformSchema>

const DeviceAccessSchema = lazy(() => z.enum(['view', 'control']))
export type DeviceAccess = z.infer<typeof DeviceAccessSchema>

export const DevicePlatformStatusSchema = lazy(() =>
  z.object({
    platform: DevicePlatformSchema,
    status: z.enum([
      'ready',
      'unsupported_host',
      'missing_sdk',
      'missing_xcode',
      'missing_idb',
      'unavailable',
    ]),
    diagnostic: text.optional(),
    foldableRuntimeAvailable: flag.optional(),
    foldableDeviceExists: flag.optional(),
  }),
)
export type DevicePlatformStatus = z.infer<typeof DevicePlatformStatusSchema>

export const DeviceEntrySchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: text,
    platform: DevicePlatformSchema,
    state: z.enum(['running', 'starting', 'stopped']),
    foldable: flag.optional(),
    /** Whether the device accepts taps and keys. */
    input: flag.optional(),
    /** Whether the device's screen can be read as text. */
    accessibility: flag.optional(),
    /** The types of controls that the device supports. */
    controls: z.object({ actions: z.array(text) }).optional(),
  }),
)
export type DeviceEntry = z.infer<typeof DeviceEntrySchema>

/**
 * The devices of a host. A request to use one must contain the list's `generation`, so that it can't get
 * another device after the list has changed.
 */
export const DeviceInventorySchema = lazy(() =>
  z.object({
    generation: z.number(),
    platforms: z.array(DevicePlatformStatusSchema),
    devices: z.array(DeviceEntrySchema),
  }),
)
export type DeviceInventory = z.infer<typeof DeviceInventorySchema>

export const DeviceAttachRequestSchema = lazy(() =>
  z.object({
    version: z.literal(1),
    generation: z.number(),
    deviceId: nonEmpty,
    access: DeviceAccessSchema,
    /** What the thread's agent may do with the device that the user is opening. */
    agentAccess: z.enum(['none', 'view', 'control']),
  }),
)
export type DeviceAttachRequest = z.infer<typeof DeviceAttachRequestSchema>

/** The access of one thread to one device. */
export const DeviceSessionSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    access: DeviceAccessSchema,
    generation: z.number(),
    device: DeviceEntrySchema,
  }),
)
export type DeviceSession = z.infer<typeof DeviceSessionSchema>

export const DeviceFrameSchema = lazy(() => z.object({ id: nonEmpty, mimeType: nonEmpty, base64: nonEmpty }))
export type DeviceFrame = z.infer<typeof DeviceFrameSchema>

export const DeviceInspectionSchema = lazy(() => z.object({ text }))
export type DeviceInspection = z.infer<typeof DeviceInspectionSchema>

/** Passed as an argument to the platform's tools, so it must not look like an option. */
const applicationId = lazy(() => z.string().regex(/^[A-Za-z][\w.-]{0,254}$/, 'must be an application id'))

export const DeviceControlSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({ type: z.literal('fold'), angle: z.number().min(0).max(180) }),
    z.object({ type: z.literal('powerOff') }),
    z.object({ type: z.literal('read') }),
    /**
     * Opens an address on the device. Apps have their own URL schemes, so all are allowed except those that
     * run code or read the device's files.
     */
    z.object({
      type: z.literal('openUrl'),
      url: z
        .url()
        .max(4096)
        .refine(
          (url) => !['file:', 'javascript:'].includes(parseUrl(url)?.protocol ?? ''),
          'must be a web or app address',
        ),
    }),
    z.object({ type: z.literal('launchApp'), applicationId }),
    z.object({
      type: z.literal('permission'),
      applicationId,
      permission: z.enum([
        'camera',
        'microphone',
        'photos',
        'contacts',
        'calendar',
        'location',
        'notifications',
        'motion',
      ]),
      decision: z.enum(['grant', 'revoke']),
    }),
    z.object({ type: z.literal('appearance'), value: z.enum(['light', 'dark']) }),
    z.object({
      type: z.literal('textSize'),
      value: z.enum(['small', 'standard', 'large', 'extraLarge']),
    }),
    z.object({
      type: z.literal('orientation'),
      value: z.enum(['portrait', 'landscapeLeft', 'upsideDown', 'landscapeRight']),
    }),
    z.object({ type: z.literal('reduceMotion'), enabled: flag }),
    z.object({ type: z.literal('network'), enabled: flag }),
    z.object({
      type: z.literal('location'),
      latitude: z.number().min(-90).max(90),
      longitude: z.number().min(-180).max(180),
    }),
  ]),
)
export type DeviceControl = z.infer<typeof DeviceControlSchema>

/** Coordinates are fractions of the width and height of the frame that the user touched. */
export const DeviceActionRequestSchema = lazy(() => {
  const share = z.number().min(0).max(1)
  const point = { frameId: nonEmpty, x: share, y: share }
  return z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('start') }),
    z.object({ kind: z.literal('control'), version: z.literal(1), control: DeviceControlSchema }),
    z.object({ kind: z.literal('key'), key: z.enum(['home', 'back', 'enter', 'backspace']) }),
    z.object({ kind: z.literal('tap'), ...point }),
    z.object({
      kind: z.literal('swipe'),
      ...point,
      endX: share,
      endY: share,
      durationMs: z.int().min(100).max(2000),
    }),
    z.object({ kind: z.literal('text'), text: textUnits(1) }),
  ])
})
export type DeviceActionRequest = z.infer<typeof DeviceActionRequestSchema>

export const DeviceControlStateSchema = lazy(() =>
  z
    .object({
      activeDisplay: z.enum(['inner', 'outer']),
      hingeAngle: z.number(),
      appearance: z.enum(['light', 'dark', 'system']),
      fontScale: z.number(),
      reduceMotion: flag,
      networkEnabled: flag,
    })
    // A device only reports the controls that it has.
    .partial(),
)
export type DeviceControlState = z.infer<typeof DeviceControlStateSchema>

export const DeviceActionResultSchema = lazy(() =>
  z.looseObject({ controls: DeviceControlStateSchema.optional() }),
)
export type DeviceActionResult = z.infer<typeof DeviceActionResultSchema>

/** A live stream of a device's screen. It ends unless the client keeps renewing it. */
export const DevicePreviewSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    sessionId: nonEmpty,
    generation: z.number(),
    platform: DevicePlatformSchema,
    clientDeviceId: nonEmpty,
    access: DeviceAccessSchema,
  }),
)
export type DevicePreview = z.infer<typeof DevicePreviewSchema>

export const DevicePreviewTicketSchema = lazy(() => z.object({ ticket: nonEmpty, expiresAt: z.number() }))

export function hasDeviceLivePreview(host: Pick<HostEnvironmentDescriptor, 'capabilities'>): boolean {
  return declaresCapability(host, 'deviceLivePreview')
}
