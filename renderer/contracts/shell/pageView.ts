import * as z from 'zod'
import { count, flag, lazy, text } from '../kit.ts'
import { type BrowserFrameMetadata, type PageQuestion, PageSizeSchema } from '../wire/frames.ts'

/*
 * Web pages run in a separate browser without windows. A desktop window shows a page in a view, which
 * receives images of the page and sends the user's input. The view chooses its own id, which the client uses
 * as the page's `webContentsId`.
 */

const point = { x: z.number(), y: z.number() }
/**
 * The pressed modifier keys as bit flags, as in the browser's debugging protocol: Alt 1, Control 2, Meta 4,
 * Shift 8.
 */
const modifiers = count

/**
 * What the user does in a page. Positions are in pixels of the page, calculated with the metadata of its last
 * image.
 */
export const PageInputSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('mouse'),
      action: z.enum(['pressed', 'released', 'moved']),
      ...point,
      button: z.enum(['none', 'left', 'middle', 'right', 'back', 'forward']),
      buttons: count,
      clicks: count,
      modifiers,
    }),
    z.object({ kind: z.literal('wheel'), ...point, deltaX: z.number(), deltaY: z.number(), modifiers }),
    z.object({
      kind: z.literal('key'),
      action: z.enum(['down', 'up']),
      key: text,
      code: text,
      keyCode: count,
      /** The text that the key types, if any. */
      text: text.optional(),
      isRepeat: flag,
      modifiers,
    }),
    /** Text that the user composed, dictated or pasted. */
    z.object({ kind: z.literal('text'), text }),
    /** A pasted image, in base64. */
    z.object({ kind: z.literal('picture'), type: z.string().startsWith('image/'), data: text }),
  ]),
)
export type PageInput = z.infer<typeof PageInputSchema>

export const PageViewSizeSchema = lazy(() => PageSizeSchema.extend({ viewId: count }))
export type PageViewSize = z.infer<typeof PageViewSizeSchema>

export const PageAnswerSchema = lazy(() =>
  z.object({
    viewId: count,
    isAccepted: flag,
    /** The text that the user entered, if the page asked for one. */
    text: text.optional(),
    /** The user name, if the site requires a sign-in. */
    user: text.optional(),
    password: text.optional(),
    /** Absolute paths of the chosen files. */
    paths: z.array(text).optional(),
  }),
)
export type PageAnswer = z.infer<typeof PageAnswerSchema>

export type PageViewNews = { viewId: number } & (
  | { kind: 'picture'; tabId: string; image: Uint8Array<ArrayBuffer>; metadata: BrowserFrameMetadata }
  | { kind: 'cursor'; cursor: string }
  /** Text that the user has copied in the page. */
  | { kind: 'copied'; text: string }
  /** The question that the page asks the user. Null once it no longer needs an answer. */
  | { kind: 'question'; question: PageQuestion | null }
)
