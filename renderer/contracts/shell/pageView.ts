import * as z from 'zod'
import { count, flag, lazy, text } from '../kit.ts'
import { type BrowserFrameMetadata, type PageQuestion, PageSizeSchema } from '../wire/frames.ts'

/*
 * Web pages run in a browser of their own, without windows. A desktop window shows one in a view: pictures come in,
 * the user's hands go out. The view makes up its number, which the client knows as the id of the page's contents.
 */

const point = { x: z.number(), y: z.number() }
/** As the debugging protocol counts them: Alt 1, Control 2, Meta 4, Shift 8. */
const modifiers = count

/** Points are in pixels of the page, as the last picture's metadata measures them. */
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
      /** What the key types, if it types anything. */
      text: text.optional(),
      isRepeat: flag,
      modifiers,
    }),
    /** Composed, dictated or pasted. */
    z.object({ kind: z.literal('text'), text }),
    /** A pasted one, in base64. */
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
    /** To a prompt. */
    text: text.optional(),
    /** To a sign-in. */
    user: text.optional(),
    password: text.optional(),
    /** Whole paths of the chosen files. */
    paths: z.array(text).optional(),
  }),
)
export type PageAnswer = z.infer<typeof PageAnswerSchema>

export type PageViewNews = { viewId: number } & (
  | { kind: 'picture'; tabId: string; image: Uint8Array<ArrayBuffer>; metadata: BrowserFrameMetadata }
  | { kind: 'cursor'; cursor: string }
  /** The user has copied it in the page. */
  | { kind: 'copied'; text: string }
  /** None once it needs no answer any more. */
  | { kind: 'question'; question: PageQuestion | null }
)
