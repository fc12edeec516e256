import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../kit.ts'

/*
 * What watching a terminal puts on the event socket. A cursor is a position in the output of one terminal,
 * counted in UTF-16 units; a generation names one incarnation of that output.
 */

export const TerminalSizeSchema = lazy(() =>
  z.looseObject({
    cols: z.int().positive(),
    rows: z.int().positive(),
  }),
)
export type TerminalSize = z.infer<typeof TerminalSizeSchema>

export const TerminalProcessStateSchema = lazy(() => z.enum(['running', 'exited']))
export type TerminalProcessState = z.infer<typeof TerminalProcessStateSchema>

/** From this cursor on, the terminal is `columns` wide. Null: the width is not known. */
export const ColumnChangeSchema = lazy(() =>
  z.object({ fromCursor: z.number(), columns: z.number().nullable() }),
)
export type ColumnChange = z.infer<typeof ColumnChangeSchema>

/** The retained output of a terminal; what a watch starts from. */
export const TerminalSnapshotSchema = lazy(() =>
  z.object({
    status: z.literal('ready'),
    generation: z.number().nullable(),
    fromCursor: count,
    toCursor: count,
    data: text,
    processState: TerminalProcessStateSchema,
    terminalSize: TerminalSizeSchema.nullable(),
    columnChanges: z.array(ColumnChangeSchema).optional(),
  }),
)
export type TerminalSnapshot = z.infer<typeof TerminalSnapshotSchema>

/** The reason by which a host refuses chunked baselines; the client then asks for a whole one. */
export const UNSUPPORTED_WATCH_VERSION = 'unsupported-version'

export const TerminalWatchErrorSchema = lazy(() =>
  z.object({
    status: z.literal('error'),
    code: text,
    retryable: flag,
    reason: text.optional(),
  }),
)
export type TerminalWatchError = z.infer<typeof TerminalWatchErrorSchema>

export const TerminalWatchResultSchema = lazy(() =>
  z.discriminatedUnion('status', [TerminalSnapshotSchema, TerminalWatchErrorSchema]),
)
export type TerminalWatchResult = z.infer<typeof TerminalWatchResultSchema>

export const OutputCursorSchema = lazy(() =>
  z.object({
    watchId: nonEmpty,
    generation: z.number(),
    fromCursor: count,
    toCursor: count,
    terminalColumns: z.number().optional(),
    terminalRows: z.number().optional(),
  }),
)
export type OutputCursor = z.infer<typeof OutputCursorSchema>

export const BaselineChunkSchema = lazy(() =>
  z.object({
    watchId: nonEmpty,
    generation: z.number(),
    fromCursor: count,
    toCursor: count,
    data: text,
    chunkIndex: count,
    chunkCount: z.int().positive(),
    /** The chunks continue the cached output that the client offered to resume from. */
    resumeServed: flag,
    terminalColumns: z.number().optional(),
    processState: TerminalProcessStateSchema,
    terminalSize: TerminalSizeSchema.nullable(),
  }),
)
export type BaselineChunk = z.infer<typeof BaselineChunkSchema>

/** Version 1 asks for the whole baseline in one message, version 2 for acknowledged chunks. */
export const TerminalWatchRequestSchema = lazy(() =>
  z.discriminatedUnion('version', [
    z.object({ version: z.literal(1), watchId: nonEmpty }),
    z.object({
      version: z.literal(2),
      watchId: nonEmpty,
      maxChunkBytes: z.int().positive(),
      maxWindowBytes: z.int().positive(),
      resume: z.object({ generation: z.number(), cursor: count }).optional(),
    }),
  ]),
)
export type TerminalWatchRequest = z.infer<typeof TerminalWatchRequestSchema>

export const BaselineAckSchema = lazy(() =>
  z.object({
    version: z.literal(2),
    watchId: nonEmpty,
    throughCursor: count,
  }),
)
export type BaselineAck = z.infer<typeof BaselineAckSchema>
