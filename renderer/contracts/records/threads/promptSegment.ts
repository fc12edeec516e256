import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

export const DiffCommentSegmentSchema = lazy(() =>
  z.object({
    kind: z.literal('diff_comment'),
    path: nonEmpty,
    lineNumber: z.number(),
    side: z.enum(['old', 'new']),
    staged: flag,
    /**
     * The text of the line that the user commented on. By the time the agent reads the comment, the line
     * number may belong to another line.
     */
    lineText: text.optional(),
    body: text,
  }),
)

export const PromptSegmentSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('text'), content: text, selection: flag.optional() }),
    z.object({ kind: z.literal('file'), path: nonEmpty }),
    z.object({ kind: z.literal('attachment'), path: nonEmpty, mimeType: text.optional() }),
    z.object({
      kind: z.literal('skill'),
      name: nonEmpty,
      path: text.optional(),
      invocation: text,
      provider: text.optional(),
      scope: text.optional(),
      pluginId: text.optional(),
      pluginName: text.optional(),
    }),
    z.object({ kind: z.literal('mcp'), id: nonEmpty, name: text }),
    DiffCommentSegmentSchema,
    z.object({ kind: z.literal('thread'), threadId: nonEmpty, title: text.optional() }),
  ]),
)
export type PromptSegment = z.infer<typeof PromptSegmentSchema>
export type DiffCommentSegment = z.infer<typeof DiffCommentSegmentSchema>

/** One part of a message in the timeline. Hosts may send kinds that this client does not know yet. */
export type MessageContentPart =
  | { kind: 'text'; text: string }
  | {
      kind: 'image'
      mimeType?: string
      dataUrl?: string
      path?: string
      name?: string
      source?: 'attachment'
    }
  | { kind: 'file'; path: string; name?: string; mimeType?: string; source?: 'attachment' | 'mention' }
  | { kind: 'skill'; name: string; invocation: string; pluginId?: string; pluginName?: string }
  | { kind: 'mcp'; name: string }
  | { kind: 'thread'; threadId: string; title: string }
  | DiffCommentSegment
