/*
 * Declares the calls that read and write stored projects, threads, thread histories, notes and
 * view state. Reads come whole or in pages, and writes either replace a thread's data, apply a set
 * of changes or change a single entry. Some rows take a bare id and wrap it with a small `args`
 * function, while others expect the payload object itself. Larger schemas are wrapped in
 * functions, so they are built when a descriptor first needs them.
 */
import * as z from 'zod'
import { count, lazy, nonEmpty, text } from '../../kit.ts'
import { MemoryCommandSchema } from '../../records/extensions/memory.ts'
import { type Project, ProjectSchema } from '../../records/projects/project.ts'
import {
  type ProjectNotes,
  ProjectNotesSaveSchema,
  type ProjectNotesSaveResult,
} from '../../records/projects/projectNotes.ts'
import { type HistoryItemsPage, ThreadPromptIndexSchema } from '../../records/threads/historyPages.ts'
import {
  ContextUsageSchema,
  HostCompletedTurnSchema,
  HostRuntimeItemSchema,
} from '../../records/threads/runtimeEvent.ts'
import { type Thread, ThreadSchema } from '../../records/threads/thread.ts'
import { defineProcedureGroup, unchecked, VOID_RESULT } from '../define.ts'

const onThread = lazy(() => z.object({ threadId: nonEmpty }))
/**
 * Rows with this function are called with the id alone, as in `dbGetThreadContextUsage('t1')`.
 * Rows without `args` need the object, as in `dbGetThreadPromptIndex({ threadId: 't1' })`. Adding
 * or removing it changes how callers must call the procedure.
 */
const threadArgument = (threadId: string) => ({ threadId })
const projectArgument = (projectId: string) => ({ projectId })

/** Position of an item in its thread's whole history. The requested page ends just before this item. */
const position = count

/**
 * A function in spite of its capitalized name, so it must be called to get the schema. Strict
 * objects make a report with an unknown member fail instead of dropping that member.
 */
const TokenUsageReportSchema = () => {
  // Shared by all token counts: 0 is valid, but fractions and negative numbers aren't. Costs use a
  // separate schema, because they can be fractions.
  const tokens = z.int().min(0)
  return z.strictObject({
    version: z.literal(1),
    members: z.array(
      z.strictObject({
        member: nonEmpty,
        provider: nonEmpty,
        model: nonEmpty.optional(),
        tokens: z.strictObject({ input: tokens, output: tokens, cacheRead: tokens, cacheWrite: tokens }),
        total: tokens,
        costUsd: z.number().nonnegative(),
        /** How many of the `total` tokens have a known price. `costUsd` only includes these. */
        pricedTotal: tokens,
      }),
    ),
  })
}

/**
 * The database of a desktop window's own host. A browser page has no such host, and only uses the procedures
 * with an `adapter`.
 */
export const clientDatabaseProcedures = defineProcedureGroup('main-local', {
  dbGetProjects: { result: unchecked<Project[]>() },
  dbGetThreads: { result: unchecked<Thread[]>() },
  dbGetThreadsPage: {
    // `limit` has no upper bound here, unlike that of the runtime item pages. Leave out `cursor`
    // if there is none, because null and an empty string are refused.
    payload: () => z.object({ limit: z.int().min(1), cursor: nonEmpty.optional() }),
    // `nextCursor` must be present even if it is null. Convert null to a missing member before
    // using it as the next `cursor`.
    result: () => z.object({ threads: z.array(ThreadSchema), nextCursor: nonEmpty.nullable() }),
  },
  dbGetState: {
    // The payload is the bare string, not an object, and an empty key fails validation.
    args: (key: string) => key,
    payload: nonEmpty,
    result: unchecked<string | null | undefined>(),
  },
  /** Stores a value under a key. An empty value removes the key. */
  dbSetState: {
    args: (key: string, value: string) => ({ key, value }),
    payload: () => z.object({ key: nonEmpty, value: text }),
  },
  dbUpsertProject: { payload: ProjectSchema },
  dbUpsertThread: { payload: ThreadSchema },
  dbDeleteThread: { args: threadArgument, payload: onThread, result: VOID_RESULT },
  dbDeleteProject: {
    args: projectArgument,
    payload: () => z.object({ projectId: nonEmpty }),
    result: VOID_RESULT,
  },
  dbSyncAll: {
    // Sends both full lists and the view state. All three are mandatory, whereas `dbSyncChanges`
    // accepts any part of its payload.
    args: (projects: Project[], threads: Thread[], viewJson: string) => ({ projects, threads, viewJson }),
    payload: () =>
      z.object({ projects: z.array(ProjectSchema), threads: z.array(ThreadSchema), viewJson: text }),
  },
  dbSyncChanges: {
    // Missing lists become empty: `{ removedThreadIds: ['t1'] }` gets three empty lists beside it.
    // `viewJson` has no default and stays missing, so it can be told apart from an empty text.
    payload: () =>
      z.object({
        projects: z.array(ProjectSchema).default([]),
        threads: z.array(ThreadSchema).default([]),
        removedProjectIds: z.array(nonEmpty).default([]),
        removedThreadIds: z.array(nonEmpty).default([]),
        viewJson: text.optional(),
      }),
  },

  dbGetThreadRuntimeItems: {
    args: threadArgument,
    payload: onThread,
    result: () => z.array(HostRuntimeItemSchema),
  },
  dbGetThreadRuntimeItemsPage: {
    // With a `beforePosition` of 120, the page ends at position 119. `limit` is mandatory and
    // counts items, from 1 to 500, while the optional target counts timeline entries, from 1 to
    // 100.
    payload: () =>
      onThread.extend({
        beforePosition: position.optional(),
        limit: z.int().min(1).max(500),
        targetTimelineEntryCount: z.int().min(1).max(100).optional(),
      }),
    result: unchecked<HistoryItemsPage>(),
    adapter: 'thread',
  },
  dbGetThreadPromptIndex: {
    payload: onThread,
    result: ThreadPromptIndexSchema,
    adapter: 'thread',
  },
  dbGetLatestThreadGoalItem: {
    payload: onThread,
    // Null is a valid answer here, but a response without a result isn't.
    result: () => HostRuntimeItemSchema.nullable(),
    adapter: 'thread',
  },
  dbTruncateThreadRuntimeAfter: { payload: () => onThread.extend({ itemId: nonEmpty }), adapter: 'thread' },
  dbReplaceThreadRuntimeItems: {
    payload: () => onThread.extend({ items: z.array(HostRuntimeItemSchema) }),
    result: VOID_RESULT,
  },
  dbGetThreadCompletedTurns: {
    args: threadArgument,
    payload: onThread,
    result: () => z.array(HostCompletedTurnSchema),
    adapter: 'thread',
  },
  dbReplaceThreadCompletedTurns: {
    payload: () => onThread.extend({ turns: z.array(HostCompletedTurnSchema) }),
    result: VOID_RESULT,
  },
  dbReplaceThreadRuntimeSnapshot: {
    // Carries items, turns and context usage in one call. `contextUsage` must be passed even if
    // there is none, as null, because a missing member is refused.
    payload: () =>
      onThread.extend({
        items: z.array(HostRuntimeItemSchema),
        turns: z.array(HostCompletedTurnSchema),
        contextUsage: ContextUsageSchema.nullable(),
      }),
    result: VOID_RESULT,
  },
  dbGetThreadContextUsage: {
    args: threadArgument,
    payload: onThread,
    // Rebuilds the object from its members so that unknown ones are refused. Only the members
    // carry over: checks attached to `ContextUsageSchema` as a whole wouldn't apply here.
    result: () => z.strictObject(ContextUsageSchema.shape).nullable(),
    adapter: 'thread',
  },
  dbGetThreadTokenUsage: {
    args: threadArgument,
    payload: onThread,
    result: () => TokenUsageReportSchema().nullable(),
  },

  dbGetProjectNotes: {
    args: projectArgument,
    payload: () => z.object({ projectId: nonEmpty }),
    result: unchecked<ProjectNotes | null>(),
    adapter: 'project',
  },
  dbSetProjectNotes: {
    payload: ProjectNotesSaveSchema,
    result: unchecked<ProjectNotesSaveResult>(),
    adapter: 'project',
  },

  /** The result isn't validated, because its form depends on the command's action. */
  memoryCommand: { payload: MemoryCommandSchema },
})
