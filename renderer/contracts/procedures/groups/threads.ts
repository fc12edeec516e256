import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { AsSeenSchema } from '../../records/asSeen.ts'
import type { ThreadRuntimeUpdate } from '../../records/hosts/hostEvent.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import { PromptSegmentSchema } from '../../records/threads/promptSegment.ts'
import { HostResourceStatusSchema } from '../../records/hosts/resourceStatus.ts'
import {
  BackgroundTaskSchema,
  FollowUpQueueSchema,
  RuntimeEventSchema,
  runtimeRequestPayloadSchema,
} from '../../records/threads/runtimeEvent.ts'
import { SessionRefSchema } from '../../records/threads/thread.ts'
import {
  ExtractedContextSchema,
  SteerInputSchema,
  ThreadInputSchema,
  ThreadStartSchema,
} from '../../records/threads/threadInput.ts'
import { WorkflowRunSchema } from '../../records/threads/workflowRun.ts'
import { TerminalSizeSchema, TerminalSnapshotSchema } from '../../wire/terminalWatch.ts'
import { defineProcedureGroup, unchecked, VOID_RESULT } from '../define.ts'
import { operates, reads } from '../remoteRoute.ts'

const onThread = lazy(() => z.object({ threadId: nonEmpty }))
const onQueued = lazy(() => onThread.extend({ id: nonEmpty }))
/** `expectedStagedAt` is the message's `stagedAt` as the user saw it. The call fails if it was rewritten since. */
const onQueuedAsSeen = lazy(() => onQueued.extend({ expectedStagedAt: z.union([text, count]).optional() }))
const onSubagent = lazy(() => onThread.extend({ parentItemId: nonEmpty, viewerId: nonEmpty }))

/** Limits the length of thread ids in requests that other programs can send. */
const boundedThreadId = lazy(() => textUnits(1, 200))
const operationId = lazy(() => z.uuid())

export const GOAL_OBJECTIVE_MAX_CHARS = 4000

const startResult = () => z.object({ threadId: nonEmpty })

const executionState = () =>
  z.discriminatedUnion('state', [
    z.object({ version: z.literal(1), operationId, threadId: nonEmpty, state: z.literal('prepared') }),
    z.object({ version: z.literal(1), operationId, threadId: nonEmpty, state: z.literal('started') }),
    z.object({
      version: z.literal(1),
      operationId,
      threadId: nonEmpty,
      state: z.literal('cancelled'),
      confirmed: flag,
    }),
  ])

const openRequest = () => ({
  requestToken: z.uuid(),
  requestType: nonEmpty,
  payload: runtimeRequestPayloadSchema,
})

const terminalData = { data: text }
const terminalSize = () => ({ cols: z.int().positive(), rows: z.int().positive() })

export const threadProcedures = defineProcedureGroup('supervisor', {
  startThread: {
    payload: ThreadStartSchema,
    result: startResult,
    remote: operates('projectLocation', { size: '64 MB', timeout: 'long' }),
  },
  /** Resumes the agent's session without sending a message. */
  ensureThreadRunning: {
    payload: ThreadStartSchema,
    result: startResult,
    remote: operates('projectLocation', { size: '64 MB', timeout: 'long' }),
  },
  sendThreadInput: { payload: ThreadInputSchema, adapter: 'thread' },
  /** Puts a prompt into a terminal thread's input without sending it. */
  stageThreadInput: {
    payload: () => onThread.extend({ prompt: text, segments: z.array(PromptSegmentSchema) }),
    result: VOID_RESULT,
    remote: operates('thread', { size: '64 MB' }),
  },
  /** Stops the running turn. With `turnId`, only that turn is stopped and not one that has started since. */
  interruptThread: { payload: () => onThread.extend({ turnId: nonEmpty.optional() }), adapter: 'thread' },
  /**
   * Changes the thread's goal. With `goalItemId`, only that goal is changed and not one that has replaced it.
   */
  controlThreadGoal: {
    payload: () => {
      const onGoal = onThread.extend({ goalItemId: nonEmpty.optional() })
      return z.discriminatedUnion('action', [
        onGoal.extend({ action: z.literal('edit'), objective: textUnits(1, GOAL_OBJECTIVE_MAX_CHARS) }),
        onGoal.extend({ action: z.enum(['pause', 'resume', 'clear']) }),
      ])
    },
    adapter: 'thread',
  },
  /**
   * Closes a thread or a shell. With `unlessAtWork`, the host refuses if an agent is working there. With
   * `asSeen`, it refuses if somebody has continued there since.
   */
  closeThread: {
    payload: () =>
      onThread.extend({ unlessAtWork: z.literal(true).optional(), asSeen: AsSeenSchema.optional() }),
  },
  /** Stops the thread's agent and restarts it in a new worktree. Returns once the thread has moved. */
  moveThreadToWorktree: {
    payload: () =>
      onThread.extend({
        branch: nonEmpty,
        startPoint: nonEmpty.optional(),
        transferUncommitted: flag,
        unlessAtWork: z.literal(true).optional(),
      }),
    result: () =>
      z.object({
        /** False if the uncommitted changes couldn't be transferred, although the client asked for it. */
        changesTransferred: flag.optional(),
        /** Submodules whose changes couldn't be transferred to the new worktree. */
        submodulesLeft: z.array(nonEmpty).optional(),
      }),
    remote: operates('thread', { timeout: 'long' }),
  },
  closeThreadConfirmed: { payload: onThread, result: () => z.object({ confirmed: flag }) },
  getThreadSnapshots: { result: unchecked<(ThreadRuntimeUpdate & { threadId: string })[]>() },
  getResourceAdmissionStatus: { result: HostResourceStatusSchema },

  /** Removes everything after the item from the agent's own memory of the conversation. */
  rollbackThreadConversation: {
    payload: () => onThread.extend({ itemId: nonEmpty }),
    result: VOID_RESULT,
    remote: operates('thread'),
  },
  createRevertAnchor: {
    payload: () => onThread.extend({ itemId: nonEmpty }),
    result: () => z.object({ anchorId: nonEmpty, itemId: nonEmpty, createdAt: text }),
    remote: operates('thread'),
  },
  restoreToRevertAnchor: {
    payload: () => onThread.extend({ anchorId: nonEmpty }),
    result: VOID_RESULT,
    remote: operates('thread'),
  },
  revertCheckpoint: {
    transport: 'main-local',
    payload: () =>
      onThread.extend({
        checkpointItemId: nonEmpty,
        operationKey: nonEmpty,
        /** The files to revert. By default, all that the agent has changed. */
        files: z.array(nonEmpty).optional(),
        /**
         * The files that the user wants to keep. Files in neither list have changed since the user was asked.
         * They are reverted if only the agent has changed them, unless the user keeps all files. Older hosts
         * ignore this, and only revert `files`.
         */
        kept: z.array(nonEmpty).optional(),
        asSeen: AsSeenSchema.optional(),
      }),
    result: () =>
      z.object({
        outcome: z.enum(['completed', 'completed_local_only', 'failed', 'ambiguous']),
        /** The reverted files. `restoreFileCheckpoint` with `copyItemId` undoes the revert. */
        files: z.array(nonEmpty).optional(),
        copyItemId: nonEmpty.optional(),
        /**
         * Files that the agent changed too but that weren't reverted: somebody else has changed them since,
         * or they are now ignored.
         */
        left: z.array(nonEmpty).optional(),
      }),
    adapter: 'thread',
  },

  controlThreadExecution: {
    payload: () =>
      z.discriminatedUnion('action', [
        z.object({ version: z.literal(1), action: z.literal('prepare'), threadId: boundedThreadId }),
        z.object({
          version: z.literal(1),
          action: z.literal('start'),
          operationId,
          launch: ThreadStartSchema.extend({ threadId: boundedThreadId }).strict(),
        }),
        z.object({ version: z.literal(1), action: z.literal('cancel'), operationId }),
      ]),
    result: executionState,
  },
  reserveThreadExecution: {
    payload: () =>
      z.object({
        version: z.literal(1),
        action: z.enum(['prepare', 'cancel']),
        operationId,
        threadId: boundedThreadId,
      }),
    result: executionState,
  },

  setPendingSteer: { payload: SteerInputSchema, adapter: 'thread' },
  clearPendingSteer: {
    /** `id` is the message to withdraw. If another message has replaced it, nothing is withdrawn. */
    payload: () => onThread.extend({ id: nonEmpty.optional() }),
    adapter: 'thread',
  },
  queueThreadFollowUp: {
    payload: SteerInputSchema,
    result: VOID_RESULT,
    remote: operates('thread', { size: '64 MB', family: 'follow-up-queue' }),
  },
  removeQueuedThreadFollowUp: {
    payload: onQueuedAsSeen,
    result: VOID_RESULT,
    remote: operates('thread', { family: 'follow-up-queue' }),
  },
  reorderQueuedThreadFollowUp: {
    /** Null moves the message to the end of the queue. */
    payload: () => onQueued.extend({ beforeId: nonEmpty.nullable() }),
    result: VOID_RESULT,
    remote: operates('thread', { family: 'follow-up-queue' }),
  },
  editQueuedThreadFollowUp: {
    payload: () =>
      onQueued.extend({
        /**
         * The message's `stagedAt` when the client read it. The call fails if the message has changed since.
         */
        expectedStagedAt: z.union([text, count]),
        prompt: text,
        segments: z.array(PromptSegmentSchema).optional(),
      }),
    result: VOID_RESULT,
    remote: operates('thread', { size: '64 MB', family: 'follow-up-queue' }),
  },
  steerQueuedThreadFollowUp: {
    payload: onQueuedAsSeen,
    result: VOID_RESULT,
    remote: operates('thread', { family: 'follow-up-queue' }),
  },
  pauseThreadFollowUps: {
    payload: onQueued,
    result: VOID_RESULT,
    remote: operates('thread', { family: 'follow-up-queue' }),
  },
  resumeThreadFollowUps: {
    payload: onThread,
    result: VOID_RESULT,
    remote: operates('thread', { family: 'follow-up-queue' }),
  },
  getThreadFollowUpQueue: {
    payload: onThread,
    result: () => FollowUpQueueSchema.nullable(),
    remote: reads('thread', { family: 'follow-up-queue' }),
  },

  resolveThreadServerRequest: {
    payload: () => onThread.extend({ requestId: nonEmpty, method: nonEmpty, response: z.unknown() }),
    adapter: 'thread',
  },
  appThreadRequests: {
    payload: () => {
      const answers = z.record(text, z.union([text, z.array(text)]))
      const values = z.record(text, z.union([text, z.array(text), z.number(), flag]))
      const reply = z.discriminatedUnion('kind', [
        z.object({ kind: z.literal('options'), optionIds: z.array(nonEmpty).min(1) }),
        z.object({ kind: z.literal('questions'), answers }),
        z.object({ kind: z.literal('form'), values }),
        z.object({ kind: z.literal('dismiss') }),
      ])
      return z.object({
        version: z.literal(1),
        input: z.discriminatedUnion('action', [
          onThread.extend({ action: z.literal('list') }),
          onThread.extend({
            action: z.literal('reply'),
            requestId: nonEmpty,
            requestToken: z.uuid(),
            reply,
          }),
        ]),
      })
    },
    result: () =>
      z.discriminatedUnion('action', [
        z.object({
          action: z.literal('list'),
          requests: z.array(z.object({ requestId: nonEmpty, ...openRequest() })),
        }),
        z.object({ action: z.literal('reply'), submitted: z.literal(true) }),
      ]),
  },
  controlledThreadRequest: {
    payload: () => {
      const request = { version: z.literal(2), operationId, threadId: boundedThreadId }
      return z.discriminatedUnion('action', [
        z.object({ ...request, action: z.literal('qualify') }),
        z.object({ ...request, action: z.literal('read'), requestId: nonEmpty }),
        z.object({
          ...request,
          action: z.literal('respond'),
          requestId: nonEmpty,
          requestToken: z.uuid(),
          response: z.json(),
        }),
      ])
    },
    result: () => {
      const answer = { version: z.literal(2), operationId, threadId: nonEmpty }
      return z.discriminatedUnion('state', [
        z.object({ ...answer, state: z.literal('qualified') }),
        z.object({ ...answer, state: z.literal('responded') }),
        z.object({ ...answer, state: z.literal('read'), request: z.object(openRequest()).nullable() }),
      ])
    },
  },

  /* `threadId` is the thread of a terminal or, for a separate shell, the shell's id. */
  writeTerminal: { payload: () => onThread.extend(terminalData), adapter: 'terminal' },
  resizeTerminal: { payload: () => onThread.extend(terminalSize()), adapter: 'terminal' },
  /**
   * Returns the name of the program that runs in a shell. Null if the shell waits for a command, and always
   * on Windows. Empty if the name is unknown.
   */
  readTerminalProgram: { payload: onThread, result: unchecked<string | null>(), adapter: 'terminal' },
  startShell: {
    payload: () =>
      z.object({
        shellId: nonEmpty,
        /** The project's own folder, even if the shell starts in `worktreePath`: its programs end with the project. */
        projectLocation: ProjectLocationSchema,
        worktreePath: nonEmpty.optional(),
        /** Starts the shell in the user's home folder instead of the project's folder. */
        startInHome: flag.optional(),
        initialSize: TerminalSizeSchema.optional(),
        windowsShellRuntime: nonEmpty.optional(),
      }),
  },
  readTerminalScrollback: { payload: onThread, result: text, remote: reads('thread') },
  readTerminalSize: {
    payload: onThread,
    result: () => TerminalSizeSchema.nullable(),
    remote: reads('thread'),
  },
  readTerminalSnapshot: {
    payload: onThread,
    result: () => TerminalSnapshotSchema.nullable(),
    remote: reads('thread'),
  },
  readThreadBackgroundTasks: {
    payload: onThread,
    result: () => z.array(BackgroundTaskSchema),
    remote: reads('thread'),
  },
  /**
   * Hints that a thread may soon start in this project, so that the host can start an agent in advance. The
   * host keeps at most one such agent ready.
   */
  prewarmAgent: {
    payload: () =>
      z.object({
        projectLocation: ProjectLocationSchema,
        agentKind: nonEmpty,
        mcpServerOverrides: z.record(z.string(), flag).optional(),
      }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  getTerminalShellSnapshots: {},
  getAvailableWindowsShells: {
    result: unchecked<{ kind: 'pwsh' | 'powershell' | 'cmd'; path: string; version?: string }[]>(),
  },
  controlWorkspaceTerminal: {
    payload: () =>
      z.object({
        version: z.literal(1),
        terminalId: nonEmpty,
        projectLocation: ProjectLocationSchema,
        worktreePath: nonEmpty.optional(),
        command: z.discriminatedUnion('action', [
          z.object({ action: z.literal('read') }),
          z.strictObject({ action: z.literal('write'), ...terminalData }),
          z.strictObject({ action: z.literal('resize'), ...terminalSize() }),
          z.object({ action: z.literal('close') }),
        ]),
      }),
    result: () =>
      z.discriminatedUnion('action', [
        TerminalSnapshotSchema.omit({ columnChanges: true }).extend({
          action: z.literal('read'),
          truncated: flag,
        }),
        z.object({ action: z.literal('write') }),
        z.object({ action: z.literal('resize') }),
        z.object({ action: z.literal('close'), confirmed: flag }),
      ]),
  },

  extractContext: {
    payload: () =>
      onThread.extend({
        agentKind: nonEmpty,
        sessionRef: SessionRefSchema,
        projectLocation: ProjectLocationSchema,
        worktreePath: nonEmpty.optional(),
        selection: z.object({ model: text, effort: text.optional() }),
      }),
    result: ExtractedContextSchema,
    remote: operates('thread', { size: '64 MB' }),
  },
  cancelExtractContext: { payload: onThread, result: VOID_RESULT, remote: operates('thread') },
  cancelCrossagentRun: { payload: () => onThread.extend({ runId: nonEmpty }), result: VOID_RESULT },
  subagentSubscribe: {
    payload: onSubagent,
    result: () =>
      z.object({
        /** If above 0, the host ends the subscription unless the client renews it within this time. */
        leaseMs: z.number().optional(),
        history: z.array(RuntimeEventSchema),
      }),
    remote: reads('thread'),
  },
  subagentUnsubscribe: { payload: onSubagent, result: VOID_RESULT, remote: reads('thread') },
  workflowGetRun: {
    payload: () =>
      z.object({
        manifestPath: nonEmpty,
        location: ProjectLocationSchema,
        transcriptDir: nonEmpty.optional(),
        includeAgentChats: z.literal(true).optional(),
      }),
    /** Null if none of the workflow's agents has begun yet. */
    result: () => z.object({ run: WorkflowRunSchema.nullable() }),
    remote: reads('location'),
  },
  workflowAgentChat: {
    payload: () =>
      onThread.extend({
        transcriptDir: nonEmpty,
        agentId: nonEmpty,
        agentFinished: flag,
        location: ProjectLocationSchema,
      }),
    result: () => z.object({ events: z.array(RuntimeEventSchema) }),
    remote: reads('location'),
  },
})
