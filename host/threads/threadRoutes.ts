import { AsSeenSchema } from '../../renderer/contracts/records/asSeen.ts'
import * as z from 'zod'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import { threadProcedures } from '../../renderer/contracts/procedures/groups/threads.ts'
import {
  ThreadCommandSchema,
  type ThreadCommand,
} from '../../renderer/contracts/records/threads/threadCommand.ts'
import {
  type MessageAnswer,
  SteerInputSchema,
  ThreadInputSchema,
  ThreadStartSchema,
} from '../../renderer/contracts/records/threads/threadInput.ts'
import { NO_LIVE_SESSION_CODE, REQUEST_CLOSED_CODE } from '../../renderer/contracts/wire/names.ts'
import type { Commit } from '../http/commandReceipts.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { parseRequest } from '../http/readJsonBody.ts'
import { post, type Route } from '../http/route.ts'
import { requireScope } from '../http/session.ts'
import { importSession } from '../sessionImport/importSession.ts'
import { forkThread } from './forkThread.ts'
import { removeThreads, removeWorktreeGroup } from './removeThreads.ts'
import { revertCheckpoint, truncateConversation } from './revertCheckpoint.ts'
import { startThread } from './startThread.ts'
import {
  applyThreadCommand,
  createThread,
  isTurnOver,
  mayStartAgent,
  requireThreadFolders,
  refuseAgentsAtWork,
  refuseOvertakenPermissions,
  requireThread,
  withHeldPermissions,
} from './threadCommands.ts'
import type { ThreadParts } from './threadParts.ts'

/**
 * Commands that the host forwards to the other windows, so that these can apply them themselves. After all
 * other commands, the windows only update their list of threads.
 */
const TOLD_COMMANDS = new Set(['delete', 'remove-threads', 'delete-worktree-group', 'set-done'])

/**
 * Commands that change a single thread, but not the order of the list. Windows get the changed row, so that
 * they needn't reload thousands of threads.
 */
const ONE_ROW_COMMANDS = new Set<ThreadCommand['kind']>([
  'acknowledge',
  'rename',
  'set-starred',
  'set-done',
  'archive',
  'unarchive',
  'set-group',
  'clear-group',
])

/** The thread's id is in the URL. */
const InputSchema = ThreadInputSchema.omit({ threadId: true })
const RevertSchema = z.object({
  checkpointItemId: nonEmpty,
  operationKey: nonEmpty,
  files: z.array(nonEmpty).optional(),
  kept: z.array(nonEmpty).optional(),
  asSeen: AsSeenSchema.optional(),
})
const SteerSchema = SteerInputSchema.omit({ threadId: true })
const StartSchema = ThreadStartSchema.partial({ threadId: true, initialSize: true }).extend({
  ensureRunning: z.boolean().optional(),
})
const AnswerSchema = z.object({ requestId: nonEmpty, method: nonEmpty, response: z.unknown() })

/** Routes for requests about a single thread. */
export function createThreadRoutes(parts: ThreadParts): Route[] {
  const { host, histories, feed, threads } = parts
  const { events } = host
  /** Stores agents' pending events before a command runs, so that they aren't rolled back if it fails. */
  const apart = (commit: Commit): Commit => {
    feed.flush()
    return commit
  }
  return [
    post('/api/threads/start', 'session:operate', '64 MB', StartSchema, async ({ body, commit }) => {
      const { threadId } = body
      if (!threadId) throw notFound('A start needs the ID of its thread.')
      if (!(await mayStartAgent(host, { ...body, threadId }))) return { threadId }
      return apart(commit)(() => startThread(parts, { ...body, threadId }))
    }),
    post('/api/threads/:threadId/command', 'session:operate', '64 MB', z.looseObject({}), async (call) => {
      const { body, params, commit } = call
      const command = parseRequest(ThreadCommandSchema, { ...body, threadId: params.threadId })
      switch (command.kind) {
        case 'start': {
          const mayStart = await mayStartAgent(host, command, command)
          apart(commit)(() => {
            const thread = createThread(host, command)
            if (mayStart) threads.launch(thread, command)
          })
          break
        }
        case 'create':
          if (command.firstMessage) {
            const { newWorktree } = command.firstMessage
            await requireThreadFolders(host, command.threadId, { ...command, newWorktree })
          }
          apart(commit)(() => {
            const thread = createThread(host, command)
            if (command.firstMessage) threads.begin(thread, command.firstMessage)
          })
          break
        case 'fork':
          await requireThreadFolders(host, command.sourceThreadId)
          apart(commit)(() => forkThread(parts, command))
          break
        case 'import-session':
          await importSession(parts, command, (write) => apart(commit)(write))
          break
        case 'set-permissions':
          apart(commit)(() => {
            refuseOvertakenPermissions(host, command)
            threads.setPermissions(command.threadId, command.permissions)
          })
          // Don't make the other windows reload the list of threads, because they get the new permissions
          // with the thread's state.
          return {}
        case 'delete-worktree-group':
          await removeWorktreeGroup(parts, command, commit)
          break
        case 'remove-threads':
          await removeThreads(parts, command, commit)
          break
        default:
          apart(commit)(() => applyThreadCommand(host, command))
      }
      const row = ONE_ROW_COMMANDS.has(command.kind) && host.catalog.thread(command.threadId)
      if (command.kind === 'acknowledge' && !row) return {}
      events.publish({
        type: 'remote-threads-changed',
        ...(TOLD_COMMANDS.has(command.kind) && { command }),
        ...(row && { rows: [row] }),
      })
      // Don't wait for the agents, which take a moment to end.
      for (const threadId of threadsAtRest(host, command)) ignoreFailure(threads.close(threadId))
      return {}
    }),
    post(
      '/api/threads/:threadId/send',
      'session:operate',
      '64 MB',
      InputSchema,
      async ({ params, body, commit, session }) => {
        if (body.answers) requireScope(session, 'requests:resolve')
        await requireThreadFolders(host, params.threadId)
        const { startsAgent, answers, ...message } = body
        const { threadId } = params
        return apart(commit)(() => {
          const { presentationMode, agentKind } = requireThread(host, threadId)
          // Answer the agent's question before the message is sent, because the agent only
          // takes the message after that.
          host.store.afterCommit(() => answerAlong(parts, threadId, answers))
          try {
            threads.send({ ...withHeldPermissions(host, threadId, message), threadId })
          } catch (error) {
            const mayStart = startsAgent && presentationMode === 'gui' && isWithoutAgent(error)
            if (!mayStart) throw error
            startThread(parts, { ...message, threadId, agentKind })
          }
          return {}
        })
      },
    ),
    post(
      '/api/threads/:threadId/steer/set',
      'session:operate',
      '64 MB',
      SteerSchema,
      async ({ params: { threadId }, body: { answers, ...message }, session }) => {
        if (answers) requireScope(session, 'requests:resolve')
        await threads.steer({ ...withHeldPermissions(host, threadId, message), threadId })
        // Answer the agent's question only after sending the message. For some agents a rejection ends the
        // turn, and the next turn then begins with this message.
        answerAlong(parts, threadId, answers)
      },
    ),
    post(
      '/api/threads/:threadId/steer/clear',
      'session:operate',
      '64 KB',
      z.object({ id: nonEmpty.optional() }),
      ({ params, body }) => threads.withdrawSteer(params.threadId, body.id),
    ),
    post(
      '/api/threads/:threadId/interrupt',
      'session:operate',
      '64 KB',
      z.object({ turnId: nonEmpty.optional() }),
      async ({ params: { threadId }, body }) => {
        if (!isTurnOver(host, threadId, body.turnId)) await threads.interrupt(threadId)
      },
    ),
    post(
      '/api/threads/:threadId/goal',
      'session:operate',
      '64 KB',
      z.looseObject({}),
      async ({ params, body }) => {
        const schema = threadProcedures.controlThreadGoal.payloadSchema
        const change = parseRequest(schema, { ...body, threadId: params.threadId })
        await requireThreadFolders(host, change.threadId)
        const thread = requireThread(host, change.threadId)
        // Only a running agent can change its goal. The host may have ended the agent because it was idle, so
        // start it again.
        if (!threads.isLive(thread.id)) threads.launch(thread, { prompt: '', config: thread.config })
        await threads.changeGoal(change)
      },
    ),
    post(
      '/api/threads/:threadId/close',
      'session:operate',
      '64 KB',
      z.object({ unlessAtWork: z.literal(true).optional(), asSeen: AsSeenSchema.optional() }),
      ({ params, body }) => {
        refuseAgentsAtWork(host, body, [params.threadId])
        return threads.close(params.threadId)
      },
    ),
    post(
      '/api/threads/:threadId/checkpoint-revert',
      'session:operate',
      '4 MB',
      RevertSchema,
      ({ params: { threadId }, body, commit }) =>
        threads.whileReverting(threadId, () => revertCheckpoint(parts, threadId, body, commit)),
    ),
    post(
      '/api/threads/:threadId/runtime/truncate',
      'session:operate',
      '64 KB',
      z.object({ itemId: nonEmpty }),
      async ({ params, body }) => {
        const placed = histories.items.get(params.threadId, body.itemId)
        if (!placed) throw notFound('This item is no longer part of the conversation.')
        await threads.whileReverting(params.threadId, async () => {
          await threads.close(params.threadId)
          truncateConversation(parts, params.threadId, placed.position)
        })
      },
    ),
    post(
      '/api/threads/:threadId/requests/resolve',
      'requests:resolve',
      '4 MB',
      AnswerSchema,
      ({ params, body }) => threads.answer(params.threadId, body.requestId, body.response),
    ),
  ]
}

/** Passes on the answer that came with a message. If the question is closed, the message is still sent. */
function answerAlong({ threads }: ThreadParts, threadId: string, answer: MessageAnswer | undefined): void {
  if (!answer) return
  try {
    threads.answer(threadId, answer.requestId, answer.response)
  } catch (error) {
    if (!(error instanceof HostError && error.code === REQUEST_CLOSED_CODE)) throw error
  }
}

const isWithoutAgent = (error: unknown) => error instanceof HostError && error.code === NO_LIVE_SESSION_CODE

/**
 * Returns the threads whose agents can be closed after this command. That includes the side chats of archived
 * threads, which the user can't reach any more.
 */
function threadsAtRest({ catalog }: HostContext, command: ThreadCommand): string[] {
  if (command.kind === 'set-done' && command.done) return [command.threadId]
  const archived =
    command.kind === 'archive'
      ? [command.threadId]
      : command.kind === 'remove-threads' && command.action === 'archive'
        ? command.threadIds
        : []
  if (archived.length === 0) return []
  const sideChats = catalog.threads().filter((thread) => archived.includes(thread.parentThreadId ?? ''))
  return [...archived, ...sideChats.map(({ id }) => id)]
}
