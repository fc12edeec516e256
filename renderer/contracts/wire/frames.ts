import { parseJson } from '../helpers/parseJson.ts'
import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text, textUnits } from '../kit.ts'
import { AgentVisionSnapshotSchema } from '../records/threads/agentVision.ts'
import {
  BaselineAckSchema,
  BaselineChunkSchema,
  OutputCursorSchema,
  TerminalWatchRequestSchema,
  TerminalWatchResultSchema,
} from './terminalWatch.ts'

/*
 * All messages of a host's event socket, in both directions. Each is a JSON object with a `type`. Unknown
 * members are dropped and unknown types ignored, so that either side may be newer than the other.
 */

/**
 * Names the sequence to which an event's number belongs. Events of the desktop shell (`ipc`) and of the back
 * end's own socket (`loopback`) are numbered separately, so never compare their numbers.
 */
export const EventSpaceSchema = z.enum(['ipc', 'loopback'])
export type EventSpace = z.infer<typeof EventSpaceSchema>

export const AgentVisionFrameSchema = AgentVisionSnapshotSchema.extend({
  type: z.literal('agent-vision-frame'),
  watchId: textUnits(1, 128),
})
export type AgentVisionFrame = z.infer<typeof AgentVisionFrameSchema>

export const BrowserMirrorStateSchema = lazy(() =>
  z.object({
    tabs: z.array(
      z.object({
        tabId: nonEmpty,
        url: text,
        title: text,
        faviconUrl: text.optional(),
        loading: flag,
        canGoBack: flag,
        canGoForward: flag,
      }),
    ),
    activeTabId: text.nullable(),
  }),
)
export type BrowserMirrorState = z.infer<typeof BrowserMirrorStateSchema>

export const BrowserFrameMetadataSchema = lazy(() =>
  z.object({
    deviceWidth: z.number(),
    deviceHeight: z.number(),
    pageScaleFactor: z.number(),
    offsetTop: z.number(),
    scrollOffsetX: z.number(),
    scrollOffsetY: z.number(),
  }),
)
export type BrowserFrameMetadata = z.infer<typeof BrowserFrameMetadataSchema>

export const BrowserMirrorStatusSchema = lazy(() =>
  z.object({
    status: z.enum(['starting', 'active', 'unavailable']),
    tabId: text.nullable(),
    reason: text.optional(),
  }),
)
export type BrowserMirrorStatus = z.infer<typeof BrowserMirrorStatusSchema>

/**
 * A dialog with which a web page asks the user who is viewing it. The page is blocked until it gets an
 * answer.
 */
export const PageQuestionSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.enum(['alert', 'confirm', 'leave']), message: text, site: text.optional() }),
    z.object({ kind: z.literal('prompt'), message: text, suggestion: text, site: text.optional() }),
    z.object({ kind: z.literal('files'), isMultiple: flag }),
    /** The site requires a name and a password before it shows anything. */
    z.object({ kind: z.literal('sign-in'), message: text }),
  ]),
)
export type PageQuestion = z.infer<typeof PageQuestionSchema>

const sequence = z.int().positive()
const space = EventSpaceSchema.optional()

export const HostSocketFrameSchema = lazy(() =>
  z.discriminatedUnion('type', [
    AgentVisionFrameSchema,
    /**
     * `seq` is a position in the host's sequence of events. It can only be compared with positions of the
     * same `epoch`.
     */
    z.object({ type: z.literal('ready'), seq: count, epoch: text.optional() }),
    z.object({
      type: z.literal('event'),
      seq: sequence,
      space,
      event: z.unknown(),
      /**
       * Threads whose runtime events the host left out of this event. The client's runtime state of these
       * threads is stale from here on.
       */
      omittedRuntimeThreadIds: z.array(nonEmpty).optional(),
    }),
    z.object({ type: z.literal('resync-required'), seq: count, space, reason: nonEmpty }),
    z.object({
      type: z.literal('pong'),
      id: nonEmpty.optional(),
      sentAt: z.number().optional(),
      receivedAt: z.number(),
    }),
    z.object({ type: z.literal('browser-state'), state: BrowserMirrorStateSchema }),
    /** An image of the page in the embedded browser. `data` is a JPEG in base64. */
    z.object({
      type: z.literal('browser-frame'),
      tabId: nonEmpty,
      data: nonEmpty,
      metadata: BrowserFrameMetadataSchema,
    }),
    z.object({ type: z.literal('browser-mirror-status'), status: BrowserMirrorStatusSchema }),
    /** `question` is null once the page no longer needs an answer. */
    z.object({ type: z.literal('browser-question'), question: PageQuestionSchema.nullable() }),
    /** Text that the user has copied in the page. */
    z.object({ type: z.literal('browser-copied'), text }),
    z
      .object({
        type: z.literal('terminal-output'),
        id: nonEmpty,
        data: text,
        cursorSync: OutputCursorSchema.optional(),
      })
      .refine(
        ({ data, cursorSync }) => !cursorSync || cursorSync.toCursor - cursorSync.fromCursor === data.length,
        'the cursors must span the data',
      ),
    z.object({
      type: z.literal('terminal-watch-result'),
      id: nonEmpty,
      cursorSync: z.object({ version: z.literal(1), watchId: nonEmpty, result: TerminalWatchResultSchema }),
    }),
    z.object({
      type: z.literal('terminal-watch-baseline-chunk'),
      id: nonEmpty,
      cursorSync: BaselineChunkSchema,
    }),
    z.object({ type: z.literal('desktop-event'), seq: sequence, space, event: z.unknown() }),
  ]),
)
export type HostSocketFrame = z.infer<typeof HostSocketFrameSchema>
export type HostSocketFrameOf<T extends HostSocketFrame['type']> = Extract<HostSocketFrame, { type: T }>

export const BrowserInputSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('tap'),
      x: z.number(),
      y: z.number(),
      /** Two clicks select a word, and three its paragraph. */
      clicks: z.int().min(1).max(3).optional(),
    }),
    z.object({
      kind: z.literal('scroll'),
      x: z.number(),
      y: z.number(),
      deltaX: z.number(),
      deltaY: z.number(),
    }),
    z.object({ kind: z.literal('insert-text'), text: textUnits(1, 1024) }),
    z.object({
      kind: z.literal('key'),
      key: z.enum([
        'enter',
        'backspace',
        'tab',
        'escape',
        'arrow-up',
        'arrow-down',
        'arrow-left',
        'arrow-right',
        // Older hosts ignore the keys from here on.
        'delete',
        'home',
        'end',
        'page-up',
        'page-down',
      ]),
    }),
    z.object({
      kind: z.literal('edit'),
      action: z.enum(['select-all', 'copy', 'cut', 'undo', 'redo']),
    }),
    z.object({
      kind: z.literal('answer'),
      isAccepted: flag,
      text: text.optional(),
      user: text.optional(),
      password: text.optional(),
    }),
  ]),
)
export type BrowserInput = z.infer<typeof BrowserInputSchema>

/** The space available for a page, in pixels of the window that shows it. */
export const PageSizeSchema = lazy(() =>
  z.object({
    width: z.number().min(1).max(10_000),
    height: z.number().min(1).max(10_000),
    pixelRatio: z.number().min(0.5).max(4),
    /** The appearance of the surrounding window, which pages can adopt. */
    appearance: z.enum(['light', 'dark']).optional(),
  }),
)
export type PageSize = z.infer<typeof PageSizeSchema>

export const GitStateInterestSchema = lazy(() =>
  z.object({ projectId: nonEmpty, worktreePath: nonEmpty.optional() }),
)
export type GitStateInterest = z.infer<typeof GitStateInterestSchema>

const watchId = textUnits(1, 128)

/**
 * The messages that a host accepts. Clients send messages without validating them, so their code must respect
 * these limits.
 */
export const HostSocketClientMessageSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({
      type: z.literal('agent-vision-watch'),
      version: z.literal(1),
      threadId: textUnits(1, 256),
      watchId,
    }),
    z.object({ type: z.literal('agent-vision-unwatch'), watchId }),
    z.object({ type: z.literal('ping'), id: nonEmpty.optional(), sentAt: z.number().optional() }),
    /**
     * Requests images of the page in the embedded browser. Sent again for each new size. Without `answers`,
     * this client can't answer the page's dialogs. If no other viewer can either, the host answers them
     * itself.
     */
    z.object({
      type: z.literal('browser-watch'),
      size: PageSizeSchema.optional(),
      answers: flag.optional(),
    }),
    z.object({ type: z.literal('browser-unwatch') }),
    z.object({ type: z.literal('browser-input'), input: BrowserInputSchema }),
    z.object({
      type: z.literal('terminal-watch'),
      id: nonEmpty,
      cursorSync: TerminalWatchRequestSchema.optional(),
    }),
    z.object({ type: z.literal('terminal-unwatch'), id: nonEmpty }),
    z.object({ type: z.literal('terminal-watch-baseline-ack'), id: nonEmpty, cursorSync: BaselineAckSchema }),
    z.object({ type: z.literal('git-state-interests'), interests: z.array(GitStateInterestSchema).max(500) }),
    z.object({ type: z.literal('thread-item-interests'), threadIds: z.array(nonEmpty).max(200) }),
  ]),
)
export type HostSocketClientMessage = z.infer<typeof HostSocketClientMessageSchema>

/**
 * Returns undefined if the text isn't a valid frame. The caller should ignore it then, and keep the socket
 * open.
 */
export function parseHostSocketFrame(message: string): HostSocketFrame | undefined {
  return HostSocketFrameSchema.safeParse(parseJson(message)).data
}

export function parseHostSocketClientMessage(message: string): HostSocketClientMessage | undefined {
  return HostSocketClientMessageSchema.safeParse(parseJson(message)).data
}
