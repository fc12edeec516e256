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
const onSubagent = lazy(() => onThread.extend({ parentItemId: nonEmpty, viewerId: nonEmpty }))

/** Thread ids of requests that other programs may make are bounded. */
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
  /** Resumes a session without sending anything. */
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
  /** With a turn's id, another one that has begun meanwhile goes on. */
  interruptThread: { payload: () => onThread.extend({ turnId: nonEmpty.optional() }), adapter: 'thread' },
  controlThreadGoal: {
    payload: () =>
      z.discriminatedUnion('action', [
        onThread.extend({ action: z.literal('edit'), objective: textUnits(1, GOAL_OBJECTIVE_MAX_CHARS) }),
        onThread.extend({ action: z.enum(['pause', 'resume', 'clear']) }),
      ]),
    adapter: 'thread',
  },
  /** Closes shells as well. The terms are as in the commands that put threads away. */
  closeThread: {
    payload: () =>
      onThread.extend({ unlessAtWork: z.literal(true).optional(), asSeen: AsSeenSchema.optional() }),
  },
  /** Stops the thread's agent and starts it again in a new worktree. Answers once the thread is there. */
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
        /** False when the changes were to come along and didn't. */
        changesTransferred: flag.optional(),
        /** Submodules whose changes stayed behind. */
        submodulesLeft: z.array(nonEmpty).optional(),
      }),
    remote: operates('thread', { timeout: 'long' }),
  },
  closeThreadConfirmed: { payload: onThread, result: () => z.object({ confirmed: flag }) },
  getThreadSnapshots: { result: unchecked<(ThreadRuntimeUpdate & { threadId: string })[]>() },
  getResourceAdmissionStatus: { result: HostResourceStatusSchema },

  /** Drops what came after the item from the agent's own memory of the conversation. */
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
        /** The files to take back. All that the agent has changed by default. */
        files: z.array(nonEmpty).optional(),
        asSeen: AsSeenSchema.optional(),
      }),
    result: () =>
      z.object({
        outcome: z.enum(['completed', 'completed_local_only', 'failed', 'ambiguous']),
        /** Those that were taken back. `restoreFileCheckpoint` undoes that by the name of the copy. */
        files: z.array(nonEmpty).optional(),
        copyItemId: nonEmpty.optional(),
        /** The agent changed these too, but they stay: others have changed them since, or they are ignored by now. */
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
    /** `id`: the message that the user sees there. Another one may have taken its place. */
    payload: () => onThread.extend({ id: nonEmpty.optional() }),
    adapter: 'thread',
  },
  queueThreadFollowUp: {
    payload: SteerInputSchema,
    result: VOID_RESULT,
    remote: operates('thread', { size: '64 MB', family: 'follow-up-queue' }),
  },
  removeQueuedThreadFollowUp: {
    payload: onQueued,
    result: VOID_RESULT,
    remote: operates('thread', { family: 'follow-up-queue' }),
  },
  reorderQueuedThreadFollowUp: {
    /** Null moves the message to the end. */
    payload: () => onQueued.extend({ beforeId: nonEmpty.nullable() }),
    result: VOID_RESULT,
    remote: operates('thread', { family: 'follow-up-queue' }),
  },
  editQueuedThreadFollowUp: {
    payload: () =>
      onQueued.extend({
        /** Refused when the message changed since the client read it. */
        expectedStagedAt: z.union([text, count]),
        prompt: text,
        segments: z.array(PromptSegmentSchema).optional(),
      }),
    result: VOID_RESULT,
    remote: operates('thread', { size: '64 MB', family: 'follow-up-queue' }),
  },
  steerQueuedThreadFollowUp: {
    payload: onQueued,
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

  /* A terminal is named by its thread or, for a shell of its own, by the shell's id. */
  writeTerminal: { payload: () => onThread.extend(terminalData), adapter: 'terminal' },
  resizeTerminal: { payload: () => onThread.extend(terminalSize()), adapter: 'terminal' },
  /** What runs in a shell. Null while that waits for a command, empty for a program without a name. */
  readTerminalProgram: { payload: onThread, result: unchecked<string | null>(), adapter: 'terminal' },
  startShell: {
    payload: () =>
      z.object({
        shellId: nonEmpty,
        projectLocation: ProjectLocationSchema,
        worktreePath: nonEmpty.optional(),
        /** In the user's home folder instead of the location's. */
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
  /** A hint that a thread may soon start in this project. The host keeps one agent ready at most. */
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
        /** Above 0, the host forgets the viewer unless it subscribes again in time. */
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
    /** Null while the manifest has no run yet. */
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
