import * as z from 'zod'
import { flag, lazy, nonEmpty, text, textUnits } from '../kit.ts'

/*
 * The live stream of a device's screen, between the host's preview service and the viewer. It consists of
 * records, each with its length (4 bytes, big-endian, including the tag) and its tag in front. A record may
 * be split over several messages, and a message may contain several records.
 */

export const PREVIEW_TAGS = {
  /**
   * The device's orientation, as JSON (`PreviewScreenSchema`). Sent first, and whenever the device is
   * rotated.
   */
  screen: 1,
  /** A decoder configuration record for H.264 ("avcC"), with which the client decodes the frames after it. */
  format: 2,
  /** A video frame in AVCC form that can be decoded by itself. */
  keyFrame: 3,
  /** A video frame that depends on the frames before it. */
  deltaFrame: 4,
} as const

export const MAX_PREVIEW_MESSAGE_BYTES = 2 * 1024 * 1024
export const MAX_UNREAD_PREVIEW_BYTES = 4 * 1024 * 1024
export const MAX_UNREAD_PREVIEW_MESSAGES = 64
export const MAX_PREVIEW_INPUT_BYTES = 32 * 1024
export const MAX_PREVIEW_INPUT_FRAME_BYTES = 64 * 1024

/**
 * How many bytes a host may send before the client confirms that it has read any. This is the most that
 * clients buffer, and enough for the largest message.
 */
export const DEVICE_PREVIEW_CREDIT_BYTES = MAX_UNREAD_PREVIEW_BYTES

/**
 * Sent by the client: how much of the device's video it has read. The host may then send the same amount
 * again.
 */
export const PreviewCreditSchema = lazy(() =>
  z.object({
    type: z.literal('device-preview-credit'),
    version: z.literal(1),
    bytes: z.int().min(0),
    packets: z.int().min(0),
  }),
)

/**
 * Sent by the host when the socket for input opens, and again whenever the device's screen changes its size.
 * Each size has a new `epoch`. The host drops input with an older epoch, because it was meant for the
 * previous size.
 */
export const DevicePreviewGeometrySchema = lazy(() =>
  z.looseObject({ type: z.literal('device-preview-geometry'), epoch: z.union([z.number(), nonEmpty]) }),
)
export type DevicePreviewGeometry = z.infer<typeof DevicePreviewGeometrySchema>

/** The message in which a client sends an input to the host. `data` is a `PreviewInput` as JSON. */
export const PreviewInputFrameSchema = lazy(() =>
  z.object({
    version: z.literal(1),
    epoch: DevicePreviewGeometrySchema.shape.epoch,
    binary: flag,
    data: text,
  }),
)

const ORIENTATIONS = ['portrait', 'portrait_upside_down', 'landscape_left', 'landscape_right'] as const

/**
 * How the device is held. Frames may still arrive in the device's own orientation, so the viewer rotates
 * them.
 */
export const PreviewScreenSchema = lazy(() => z.object({ orientation: z.enum(ORIENTATIONS) }))
export type PreviewScreen = z.infer<typeof PreviewScreenSchema>
export type ScreenOrientation = PreviewScreen['orientation']

/** Coordinates are fractions of the screen as the user sees it. */
export const PreviewInputSchema = lazy(() => {
  const share = z.number().min(0).max(1)
  const point = z.object({ x: share, y: share })
  return z.discriminatedUnion('type', [
    /** Requests a frame that can be decoded by itself. With `ack: false`, the client expects no answer. */
    z.object({ type: z.literal('reset-video'), ack: flag.optional() }),
    /** All fingers that are on the screen now. Empty once the last one is lifted. */
    z.object({ type: z.literal('touch'), points: z.array(point).max(10) }),
    /**
     * Cancels the current touches without a tap or a swipe, for example because the window has lost the
     * focus.
     */
    z.object({ type: z.literal('cancel') }),
    /** Scrolls by a distance in pixels of the viewer's screen. */
    z.object({ type: z.literal('scroll'), at: point, x: z.number(), y: z.number() }),
    z.object({ type: z.literal('key'), phase: z.enum(['down', 'up']), key: nonEmpty, code: text }),
    z.object({ type: z.literal('text'), text: textUnits(1) }),
    z.object({ type: z.literal('button'), name: nonEmpty }),
    z.object({ type: z.literal('fold'), angle: z.number().min(0).max(180) }),
  ])
})
export type PreviewInput = z.infer<typeof PreviewInputSchema>
