import * as z from 'zod'
import { JudgeProgressEventSchema } from '../automation/experiment.ts'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { SlashCommandEntrySchema } from '../agents/capabilities.ts'
import { GitSummarySchema } from '../git/gitStatus.ts'
import {
  FollowUpQueueSchema,
  FollowUpSchema,
  HostCompletedTurnSchema,
  RuntimeEventSchema,
} from '../threads/runtimeEvent.ts'
import {
  InterruptedTurnSchema,
  SessionConfigOptionSchema,
  SessionRefSchema,
  ThreadAttentionSchema,
  ThreadStatusSchema,
  ThreadStatusSourceSchema,
} from '../threads/thread.ts'
import { ThreadConfigSchema } from '../threads/threadConfig.ts'
import { ProviderUsageSnapshotSchema } from '../usage/usageSnapshot.ts'

const threadId = nonEmpty

/** The live state of a thread, as hosts send it in events and in lists of running threads. */
export const ThreadRuntimeUpdateSchema = lazy(() =>
  z.looseObject({
    status: ThreadStatusSchema,
    attention: ThreadAttentionSchema,
    canResumeWithConfig: flag,
    agentKind: nonEmpty.optional(),
    config: ThreadConfigSchema.optional(),
    launchConfig: ThreadConfigSchema.nullable().optional(),
    sessionRef: SessionRefSchema.optional(),
    threadStatusSource: ThreadStatusSourceSchema.optional(),
    slashCommands: z.array(SlashCommandEntrySchema).optional(),
    sessionConfigOptions: z.array(SessionConfigOptionSchema).nullable().optional(),
    interruptedTurn: InterruptedTurnSchema.nullable().optional(),
    errorMessage: text.optional(),
    updatedAt: text.optional(),
    /** The id of the running turn. Events only contain it when a new turn starts. */
    turnId: nonEmpty.optional(),
    /**
     * How long the turn has waited for the user so far. This is the total: it replaces the time in the
     * thread's record.
     */
    turnWaitedMs: z.number().optional(),
    /** The turn that has just ended, as it is in the history. */
    completedTurn: HostCompletedTurnSchema.optional(),
    forceCloseActiveTurn: flag.optional(),
    threadMentionToolsAvailable: flag.optional(),
  }),
)
export type ThreadRuntimeUpdate = z.infer<typeof ThreadRuntimeUpdateSchema>

const RuntimeBatchSchema = lazy(() => z.object({ threadId, events: z.array(RuntimeEventSchema) }))

/**
 * Events that a host sends about its threads, agents and records. Messages with the output of agents are
 * parsed elsewhere, event by event.
 */
export const hostEventSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({ type: z.literal('thread-runtime-event'), threadId, event: RuntimeEventSchema }),
    z.object({ type: z.literal('thread-runtime-events'), threadId, events: z.array(RuntimeEventSchema) }),
    z.object({ type: z.literal('thread-runtime-events-multi'), batches: z.array(RuntimeBatchSchema) }),
    ThreadRuntimeUpdateSchema.extend({ type: z.literal('thread-state'), threadId }),
    z.object({ type: z.literal('thread-exited'), threadId, exitCode: z.number().nullable().optional() }),
    z.object({ type: z.literal('thread-reset'), threadId }),
    z.object({ type: z.literal('thread-output'), threadId, data: text }),
    z.looseObject({ type: z.literal('thread-scrollback-resync'), threadId }),
    z.looseObject({ type: z.literal('thread-osc-notification'), threadId }),
    z.looseObject({ type: z.literal('thread-osc-shell'), threadId }),
    z.object({ type: z.literal('thread-follow-up-queue'), threadId, queue: FollowUpQueueSchema.nullable() }),
    z.object({ type: z.literal('thread-pending-steer'), threadId, pending: FollowUpSchema.nullable() }),
    z.looseObject({ type: z.literal('agent-detected') }),
    z.looseObject({ type: z.literal('agent-status-updated') }),
    z.looseObject({ type: z.literal('windows-agent-statuses') }),
    z.looseObject({ type: z.literal('wsl-agent-statuses') }),
    z.looseObject({ type: z.literal('provider-usage'), snapshot: ProviderUsageSnapshotSchema }),
    z.looseObject({
      type: z.literal('provider-usage-all'),
      snapshots: z.array(ProviderUsageSnapshotSchema),
    }),
    /**
     * Threads were added, changed or removed. If the event contains the changed threads as `rows`, a client
     * that already lists them doesn't need to read the whole list again.
     */
    z.looseObject({ type: z.literal('remote-threads-changed') }),
    z.looseObject({ type: z.literal('remote-projects-changed') }),
    z.looseObject({ type: z.literal('remote-settings-changed') }),
    z.object({ type: z.literal('schedules-changed') }),
    z.looseObject({ type: z.literal('git-changed') }),
    z.object({ type: z.literal('operation-ended'), operationId: nonEmpty }),
    z.looseObject({ type: z.literal('project-tree-changed') }),
    z.object({ type: z.literal('worktree-cleanup-failed'), projectName: text }),
    z.object({ type: z.literal('worktree-branch-kept'), branch: text, submodule: text.optional() }),
    /**
     * Work was deleted: the uncommitted changes of the checkout `name`, or the commits of `branch`. Until the
     * day `until`, the host keeps a copy as the git commit `commit`, without the files in `leftOut`. The user
     * can restore it in `folder`.
     */
    z.object({
      type: z.literal('work-kept'),
      name: text,
      folder: text,
      branch: text.optional(),
      commit: nonEmpty,
      until: text,
      leftOut: z.array(text),
    }),
    /** The folder of a deleted worktree is now at `folder`, and is deleted after the day `until`. */
    z.object({ type: z.literal('folder-kept'), folder: nonEmpty, until: text }),
    /**
     * The user has pushed a repository, but not the commits of its submodules to which it refers. Nobody else
     * can check out these submodules until their commits are pushed, too.
     */
    z.object({
      type: z.literal('submodules-unpushed'),
      folder: text.optional(),
      submodules: z.array(text),
    }),
    /** Git has removed the worktree, but its folder couldn't be deleted. */
    z.object({ type: z.literal('worktree-files-left'), folder: text }),
    /** Git has checked out a branch, but the repository's own post-checkout hook failed afterwards. */
    z.object({ type: z.literal('checkout-hook-failed'), folder: text, output: text }),
    /** Some changes that were stashed for a pull or a merge couldn't be restored after it. */
    z.object({
      type: z.literal('stash-kept'),
      folder: text,
      reapplyConflicting: flag.optional(),
      keptStash: text.optional(),
      leftInStash: z.array(text).optional(),
    }),
    /**
     * The host can't store what agents write, so it doesn't show new output either. `reason` is null once the
     * host can store it again.
     */
    z.object({ type: z.literal('history-stalled'), reason: text.nullable() }),
    /** The running host has found that a part of its data can't be read. */
    z.object({ type: z.literal('data-damaged'), reason: text }),
    JudgeProgressEventSchema,
    z.looseObject({ type: z.literal('lsp-message') }),
    z.looseObject({ type: z.literal('lsp-status') }),
  ]),
)
export type HostEvent = z.infer<typeof hostEventSchema>
export type HostEventOf<T extends HostEvent['type']> = Extract<HostEvent, { type: T }>

/** Something changed in a watched folder. `gitChanged` is false if the change doesn't matter to git. */
export const FolderChangeNoticeSchema = lazy(() =>
  z.object({
    type: z.enum(['git-changed', 'project-tree-changed']),
    projectId: nonEmpty,
    worktreePath: text.optional(),
    gitChanged: flag.optional(),
  }),
)

export const RemoteGitSummariesNoticeSchema = lazy(() =>
  z.object({
    type: z.literal('remote-git-summaries'),
    summaries: z.record(nonEmpty, GitSummarySchema),
  }),
)
export const RemoteGitStateNoticeSchema = lazy(() =>
  z.object({
    type: z.literal('remote-git-state'),
    patch: z.unknown(),
  }),
)
export const RemoteForgeActivityNoticeSchema = lazy(() =>
  z.object({
    type: z.literal('remote-forge-activity'),
    projectId: nonEmpty,
    worktreePath: text.optional(),
    branch: text.optional(),
    action: nonEmpty,
  }),
)
export const RemoteUserNotificationNoticeSchema = lazy(() =>
  z.looseObject({
    type: z.literal('remote-user-notification'),
  }),
)
export const NOTIFIED_OUTCOMES = ['finished', 'needs_approval', 'needs_reply', 'error'] as const
/** The part of a `remote-user-notification` that says which thread has finished, failed or needs the user. */
export const ThreadNoticeSchema = lazy(() =>
  z.object({
    threadId: nonEmpty,
    projectId: nonEmpty,
    title: text,
    outcome: z.enum(NOTIFIED_OUTCOMES),
    isTerminal: z.boolean(),
    /**
     * How much of this notification other devices may show, according to the host's settings. Absent means
     * all of it.
     */
    onPairedDevices: z.enum(['nothing', 'outcome']).optional(),
  }),
)
export type ThreadNotice = z.infer<typeof ThreadNoticeSchema>
export const PairedHostNoticeSchema = lazy(() =>
  z.discriminatedUnion('type', [
    RemoteGitSummariesNoticeSchema,
    RemoteGitStateNoticeSchema,
    RemoteForgeActivityNoticeSchema,
    RemoteUserNotificationNoticeSchema,
  ]),
)
export type PairedHostNotice = z.infer<typeof PairedHostNoticeSchema>
