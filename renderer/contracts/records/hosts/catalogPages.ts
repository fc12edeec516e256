import * as z from 'zod'
import { count, lazy, nonEmpty, text } from '../../kit.ts'
import { BOUNDED_READS } from '../../wire/names.ts'
import { MEMBERSHIP_MAX_IDS } from '../../wire/readLimits.ts'
import { GitSummarySchema } from '../git/gitStatus.ts'
import { ProjectSchema, WorkspaceSchema } from '../projects/project.ts'
import { ThreadSchema } from '../threads/thread.ts'

/* A host's projects and threads, as one snapshot or in pages. */

const summaries = {
  runtimeSummariesByThread: z.record(nonEmpty, z.unknown()).default({}),
  gitSummariesByThread: z.record(nonEmpty, GitSummarySchema).optional(),
}
const nextCursor = text.nullable()
/** Confirms that the host returns pages of limited size. */
const reads = lazy(() => z.literal(BOUNDED_READS))

/**
 * `snapshotSeq` is the number of the last event that the returned projects and threads include. Events are
 * numbered anew in each `snapshotEpoch`.
 */
const shell = {
  threads: z.array(ThreadSchema),
  projects: z.array(ProjectSchema),
  workspaces: z.array(WorkspaceSchema).default([]),
  snapshotSeq: count,
  snapshotEpoch: text.optional(),
}

export const HostSnapshotSchema = lazy(() =>
  z.looseObject({ ...shell, ...summaries, threadsNextCursor: nextCursor.optional() }),
)
export type HostSnapshot = z.infer<typeof HostSnapshotSchema>

export const ThreadListPageSchema = lazy(() =>
  z.looseObject({ ...summaries, threads: z.array(ThreadSchema), nextCursor: nextCursor.optional() }),
)
export type ThreadListPage = z.infer<typeof ThreadListPageSchema>

export const BoundedShellSnapshotSchema = lazy(() =>
  z.looseObject({ ...shell, reads, threadsNextCursor: nextCursor, projectsNextCursor: nextCursor }),
)
export type BoundedShellSnapshot = z.infer<typeof BoundedShellSnapshotSchema>

/**
 * The end of the list at the time when the client read its first page. Later pages leave out rows that were
 * created since.
 */
const inventoryFrontier = nonEmpty.optional()

export const BoundedThreadListPageSchema = lazy(() =>
  z.looseObject({ reads, threads: z.array(ThreadSchema), nextCursor, inventoryFrontier }),
)
export type BoundedThreadListPage = z.infer<typeof BoundedThreadListPageSchema>

export const BoundedProjectListPageSchema = lazy(() =>
  z.looseObject({
    reads,
    projects: z.array(ProjectSchema),
    projectsNextCursor: nextCursor,
    inventoryFrontier,
  }),
)
export type BoundedProjectListPage = z.infer<typeof BoundedProjectListPageSchema>

const ids = lazy(() => z.array(nonEmpty).max(MEMBERSHIP_MAX_IDS))

export const CatalogMembershipRequestSchema = lazy(() => z.object({ threadIds: ids, projectIds: ids }))
export type CatalogMembershipRequest = z.infer<typeof CatalogMembershipRequestSchema>

/**
 * Those of the requested projects and threads that still exist. The client deletes its copies of all others.
 */
export const CatalogMembershipSchema = z.looseObject({
  reads,
  existingThreadIds: z.array(nonEmpty),
  existingProjectIds: z.array(nonEmpty),
})
export type CatalogMembership = z.infer<typeof CatalogMembershipSchema>
