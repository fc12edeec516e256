import * as z from 'zod'
import { flag, lazy, nonEmpty, text, textUnits } from '../kit.ts'

/*
 * The live picture of a device, between the host's preview service and the viewer. The picture comes as records, each
 * led by its length (4 bytes, big-endian, the tag included) and its tag. A record may be split over messages, and a
 * message may hold several.
 */

export const PREVIEW_TAGS = {
  /** JSON, see `PreviewScreenSchema`: first of all, and whenever the device is turned. */
  screen: 1,
  /** How to decode what follows: the H.264 decoder configuration record ("avcC"). */
  format: 2,
  /** A picture in AVCC form that stands by itself. */
  keyFrame: 3,
  /** One that builds on those before it. */
  deltaFrame: 4,
} as const

export const MAX_PREVIEW_MESSAGE_BYTES = 2 * 1024 * 1024
export const MAX_UNREAD_PREVIEW_BYTES = 4 * 1024 * 1024
export const MAX_UNREAD_PREVIEW_MESSAGES = 64
export const MAX_PREVIEW_INPUT_BYTES = 32 * 1024
export const MAX_PREVIEW_INPUT_FRAME_BYTES = 64 * 1024

/** What a host may send before the first credit comes back: room for the largest message, and all that clients hold. */
export const DEVICE_PREVIEW_CREDIT_BYTES = MAX_UNREAD_PREVIEW_BYTES

/** Client to host: it has read this much, and the host may send as much again. */
export const PreviewCreditSchema = lazy(() =>
  z.object({
    type: z.literal('device-preview-credit'),
    version: z.literal(1),
    bytes: z.int().min(0),
    packets: z.int().min(0),
  }),
)

/**
 * Host to client, on the socket that takes input: first, and whenever the screen changes its size. Input that carries an
 * older epoch was meant for another screen, and the host drops it.
 */
export const DevicePreviewGeometrySchema = lazy(() =>
  z.looseObject({ type: z.literal('device-preview-geometry'), epoch: z.union([z.number(), nonEmpty]) }),
)
export type DevicePreviewGeometry = z.infer<typeof DevicePreviewGeometrySchema>

/** Client to host, around each input: `data` is a `PreviewInput` as JSON. */
export const PreviewInputFrameSchema = lazy(() =>
  z.object({
    version: z.literal(1),
    epoch: DevicePreviewGeometrySchema.shape.epoch,
    binary: flag,
    data: text,
  }),
)

const ORIENTATIONS = ['portrait', 'portrait_upside_down', 'landscape_left', 'landscape_right'] as const

/** How the device is held. Pictures may come as its memory has them, so the viewer turns them upright. */
export const PreviewScreenSchema = lazy(() => z.object({ orientation: z.enum(ORIENTATIONS) }))
export type PreviewScreen = z.infer<typeof PreviewScreenSchema>
export type ScreenOrientation = PreviewScreen['orientation']

/** Places are shares of the screen as the user sees it. */
export const PreviewInputSchema = lazy(() => {
  const share = z.number().min(0).max(1)
  const point = z.object({ x: share, y: share })
  return z.discriminatedUnion('type', [
    /** Asks for a picture that stands by itself. With `ack` false nobody waits for an answer. */
    z.object({ type: z.literal('reset-video'), ack: flag.optional() }),
    /** The fingers that are on the screen now; none once all have left it. */
    z.object({ type: z.literal('touch'), points: z.array(point).max(10) }),
    /** What the fingers did so far was no gesture. */
    z.object({ type: z.literal('cancel') }),
    /** In pixels of the viewer's screen. */
    z.object({ type: z.literal('scroll'), at: point, x: z.number(), y: z.number() }),
    z.object({ type: z.literal('key'), phase: z.enum(['down', 'up']), key: nonEmpty, code: text }),
    z.object({ type: z.literal('text'), text: textUnits(1) }),
    z.object({ type: z.literal('button'), name: nonEmpty }),
    z.object({ type: z.literal('fold'), angle: z.number().min(0).max(180) }),
  ])
})
export type PreviewInput = z.infer<typeof PreviewInputSchema>
