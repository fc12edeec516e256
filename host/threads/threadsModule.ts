import * as z from 'zod'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import {
  isCatalogThreadCommand,
  ThreadCommandSchema,
} from '../../renderer/contracts/records/threadCommand.ts'
import {
  SteerInputSchema,
  ThreadInputSchema,
  ThreadStartSchema,
} from '../../renderer/contracts/records/threadInput.ts'
import type { Thread } from '../../renderer/contracts/records/thread.ts'
import { createAgentRegistry } from '../agents/agentRegistry.ts'
import { createAgentProcedures } from '../agents/agentProcedures.ts'
import { createAgentRoutes } from '../agents/agentRoutes.ts'
import { createWritingProcedures } from '../agents/writingProcedures.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { createHistories } from '../history/histories.ts'
import { createHistoryRoutes } from '../history/historyRoutes.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { parseRequest } from '../http/readJsonBody.ts'
import { post } from '../http/route.ts'
import { createFollowUps } from './followUps.ts'
import { recoverThreads } from './recoverThreads.ts'
import { revertCheckpoint, truncateConversation } from './revertCheckpoint.ts'
import { applyThreadCommand, createThread, requireThread } from './threadCommands.ts'
import { createThreadFeed } from './threadFeed.ts'
import { createThreadSupervisor } from './threadSupervisor.ts'
import { removeWorktreeGroup } from './removeWorktreeGroup.ts'

const nothing = z.unknown()
/** The thread's id stands in the path. */
const InputSchema = ThreadInputSchema.omit({ threadId: true })
const SteerSchema = SteerInputSchema.omit({ threadId: true })
const StartSchema = ThreadStartSchema.partial({ threadId: true, initialSize: true }).extend({
  ensureRunning: z.boolean().optional(),
})
const AnswerSchema = z.object({ requestId: nonEmpty, method: nonEmpty, response: z.unknown() })

/** Conversations with agents: their rows, their histories and what runs. */
export function createThreadsModule(host: HostContext): HostModule {
  const { catalog, events, signals } = host
  const histories = createHistories(host.store)
  const feed = createThreadFeed(host, histories)
  const agents = createAgentRegistry(host)
  const followUps = createFollowUps(host, histories)
  const threads = createThreadSupervisor({ host, histories, feed, agents, followUps })
  const parts = { host, histories, feed, threads }
  recoverThreads(host, histories)
  signals.onThreadRemoved((threadId) => {
    threads.close(threadId).catch((error: unknown) => host.log('threads', String(error)))
    histories.remove(threadId)
  })

  /** The queue needs an agent that will be free some day. */
  const requireQueue = (threadId: string): Thread => {
    const thread = requireThread(host, threadId)
    if (thread.presentationMode === 'gui') return thread
    throw new HostError(409, 'not_a_chat', 'Queued follow-ups are only supported for chat threads.')
  }

  return {
    capabilities: {
      threadLaunchMetadata: { versions: [1] },
      flatThreadReorder: { versions: [1] },
      conversationSnapshots: { versions: [1] },
      conversationSearch: { versions: [1] },
    },
    routes: [
      ...createAgentRoutes(host, agents),
      ...createHistoryRoutes(parts),
      post('/api/threads/start', 'session:operate', StartSchema, ({ body, commit }) => {
        const { threadId, agentKind, agentInstanceId, config, presentationMode } = body
        if (!threadId) throw notFound('A start needs the id of its thread.')
        return commit(() => {
          const known = requireThread(host, threadId)
          const thread: Thread = {
            ...known,
            agentKind,
            ...(agentInstanceId && { agentInstanceId }),
            ...(presentationMode && { presentationMode }),
            config,
          }
          catalog.saveThread(thread)
          threads.launch(thread, {
            ...body,
            resume: body.sessionRef?.providerSessionId,
            isHandoff: body.providerSwitch !== undefined || agentKind !== known.agentKind,
          })
          return { threadId }
        })
      }),
      post('/api/threads/:threadId/command', 'session:operate', z.looseObject({}), async (call) => {
        const { body, params, commit } = call
        const command = parseRequest(ThreadCommandSchema, { ...body, threadId: params.threadId })
        switch (command.kind) {
          case 'start':
            commit(() => threads.launch(createThread(host, command), command))
            break
          case 'fork':
          case 'import-session':
            throw notFound('This host cannot do that yet.')
          case 'delete-worktree-group':
            await removeWorktreeGroup(host, command, commit)
            break
          default:
            commit(() => applyThreadCommand(host, command))
        }
        if (isCatalogThreadCommand(command) || command.kind === 'start') {
          events.publish({ type: 'remote-threads-changed' })
        }
        if (command.kind === 'archive' || (command.kind === 'set-done' && command.done)) {
          await threads.close(command.threadId)
        }
        return {}
      }),
      post('/api/threads/:threadId/send', 'session:operate', InputSchema, ({ params, body, commit }) =>
        commit(() => {
          requireThread(host, params.threadId)
          threads.send({ ...body, threadId: params.threadId })
          return {}
        }),
      ),
      post('/api/threads/:threadId/steer/set', 'session:operate', SteerSchema, async ({ params, body }) => {
        await threads.steer({ ...body, threadId: params.threadId })
      }),
      post('/api/threads/:threadId/steer/clear', 'session:operate', nothing, ({ params }) =>
        followUps.steer(params.threadId, null),
      ),
      post('/api/threads/:threadId/interrupt', 'session:operate', nothing, ({ params }) =>
        threads.interrupt(params.threadId),
      ),
      post('/api/threads/:threadId/close', 'session:operate', nothing, ({ params }) =>
        threads.close(params.threadId),
      ),
      post(
        '/api/threads/:threadId/checkpoint-revert',
        'session:operate',
        z.object({ checkpointItemId: nonEmpty, operationKey: nonEmpty }),
        ({ params, body }) => revertCheckpoint(parts, params.threadId, body.checkpointItemId),
      ),
      post(
        '/api/threads/:threadId/runtime/truncate',
        'session:operate',
        z.object({ itemId: nonEmpty }),
        async ({ params, body }) => {
          const placed = histories.items.get(params.threadId, body.itemId)
          if (!placed) throw notFound('This item is no longer part of the conversation.')
          await threads.close(params.threadId)
          truncateConversation(parts, params.threadId, placed.position)
        },
      ),
      post('/api/threads/:threadId/requests/resolve', 'requests:resolve', AnswerSchema, ({ params, body }) =>
        threads.answer(params.threadId, body.requestId, body.response),
      ),
    ],
    procedures: [
      ...createAgentProcedures(host, agents),
      ...createWritingProcedures(host, agents),
      procedure('queueThreadFollowUp', (input) => {
        requireQueue(input.threadId)
        followUps.add(input)
        threads.wake(input.threadId)
      }),
      procedure('removeQueuedThreadFollowUp', ({ threadId, id }) => followUps.remove(threadId, id)),
      procedure('reorderQueuedThreadFollowUp', ({ threadId, id, beforeId }) =>
        followUps.move(threadId, id, beforeId),
      ),
      procedure('editQueuedThreadFollowUp', ({ threadId, id, ...change }) =>
        followUps.edit(threadId, id, change),
      ),
      procedure('steerQueuedThreadFollowUp', ({ threadId, id }) => threads.steerQueued(threadId, id)),
      procedure('pauseThreadFollowUps', ({ threadId }) => followUps.pause(threadId)),
      procedure('resumeThreadFollowUps', ({ threadId }) => {
        const thread = requireQueue(threadId)
        followUps.resume(threadId)
        // After a restart nobody runs yet who could take the messages.
        if (!threads.wake(threadId)) threads.launch(thread, { prompt: '', config: thread.config })
      }),
      procedure('getThreadFollowUpQueue', ({ threadId }) => followUps.queue(threadId)),
      procedure('startThread', (start) => {
        const thread = {
          ...requireThread(host, start.threadId),
          agentKind: start.agentKind,
          config: start.config,
        }
        catalog.saveThread(thread)
        threads.launch(thread, { ...start, resume: start.sessionRef?.providerSessionId })
        return { threadId: start.threadId }
      }),
      procedure('ensureThreadRunning', ({ threadId, config, sessionRef }) => {
        threads.launch(requireThread(host, threadId), {
          prompt: '',
          config,
          resume: sessionRef?.providerSessionId,
        })
        return { threadId }
      }),
    ],
    close: () => threads.closeAll(),
  }
}
