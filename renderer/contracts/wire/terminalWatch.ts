import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../kit.ts'

/*
 * The messages about watched terminals on the event socket. A cursor is a position in the output of one
 * terminal, counted in UTF-16 units. The generation changes when that output starts anew.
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

/** The terminal's width for its output after the position `fromCursor`. Null if the width is unknown. */
export const ColumnChangeSchema = lazy(() =>
  z.object({ fromCursor: z.number(), columns: z.number().nullable() }),
)
export type ColumnChange = z.infer<typeof ColumnChangeSchema>

/** The terminal's output so far, which the host sends first when a client starts to watch the terminal. */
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

/**
 * The reason with which a host refuses to send a terminal's earlier output in chunks. The client then
 * requests all of it in one message.
 */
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
    /**
     * Whether the client already has the beginning of the output in its cache, so that the chunks only
     * contain the rest.
     */
    resumeServed: flag,
    terminalColumns: z.number().optional(),
    processState: TerminalProcessStateSchema,
    terminalSize: TerminalSizeSchema.nullable(),
  }),
)
export type BaselineChunk = z.infer<typeof BaselineChunkSchema>

/**
 * Version 1 requests the terminal's earlier output in one message, version 2 in chunks that the client
 * acknowledges.
 */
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
