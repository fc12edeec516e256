import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { NO_LIVE_SESSION_CODE } from '../../renderer/contracts/wire/names.ts'
import { refuseToMoveChangesUnderAgents } from '../git/refuseUnderAgents.ts'
import { HostError } from '../http/hostError.ts'
import { procedure, type Procedure } from '../http/procedure.ts'
import { trustedPlace } from '../trust/trustedPlace.ts'
import { refuseOverlongMessage } from './promptInput.ts'
import { startThread } from './startThread.ts'
import {
  mayStartAgent,
  requireThreadFolders,
  refuseAgentsAtWork,
  requireThread,
  withHeldPermissions,
} from './threadCommands.ts'
import type { ThreadParts } from './threadParts.ts'
import { extractContext } from './extractContext.ts'

/** Procedures for queued messages, and for starting agents. */
export function createThreadProcedures(parts: ThreadParts): Procedure[] {
  const { host, histories, threads, followUps } = parts
  const requireChat = (threadId: string): Thread => {
    const thread = requireThread(host, threadId)
    if (thread.presentationMode === 'gui') return thread
    throw new HostError(409, 'not_a_chat', 'Queued follow-ups are only supported for chat threads.')
  }
  return [
    procedure('prewarmAgent', async ({ projectLocation, agentKind, ...servers }) => {
      const path = locationHostPath(projectLocation)
      const project = host.catalog.projects().find(({ location }) => locationHostPath(location) === path)
      if (!project) return
      await threads.prewarm(project, agentKind, servers)
    }),
    procedure('moveThreadToWorktree', async ({ threadId, unlessAtWork, ...move }) => {
      const project = host.catalog.project(requireThread(host, threadId).projectId)
      // Before the move begins, check whether another agent is working on the uncommitted changes. The move
      // checks this as well, but only after it has stopped the thread's own agent.
      if (project && move.transferUncommitted)
        await refuseToMoveChangesUnderAgents(host, locationHostPath(project.location), threadId)
      refuseAgentsAtWork(host, { unlessAtWork }, [threadId])
      if (project) await trustedPlace(locationHostPath(project.location), move.startPoint)
      return threads.moveToWorktree(threadId, move)
    }),
    procedure('stageThreadInput', ({ threadId, ...input }) => threads.stage(threadId, input)),
    procedure('queueThreadFollowUp', (input) => {
      const { threadId, userMessageItemId: itemId } = input
      const { interruptedTurn } = requireChat(threadId)
      // Ignore a message that has already arrived: a client that got no answer sends it again.
      if (itemId && (histories.items.get(threadId, itemId) || followUps.holds(threadId, itemId))) return
      const isLive = threads.isLive(threadId)
      if (!isLive && !interruptedTurn && !followUps.queue(threadId)) {
        const message = 'The thread session is not available for queued follow-ups.'
        throw new HostError(409, NO_LIVE_SESSION_CODE, message)
      }
      refuseOverlongMessage(input)
      host.store.transaction(() => {
        followUps.add(withHeldPermissions(host, threadId, input))
        // No agent is running, and the previous turn may have been cut off. So the queue stays paused until
        // the user resumes it.
        if (!isLive) followUps.pauseIncludingSteering(threadId)
      })
      threads.wake(threadId)
    }),
    procedure('removeQueuedThreadFollowUp', ({ threadId, id, expectedStagedAt }) => {
      followUps.requireAsSeen(threadId, id, expectedStagedAt)
      followUps.remove(threadId, id)
    }),
    procedure('reorderQueuedThreadFollowUp', ({ threadId, id, beforeId }) =>
      followUps.move(threadId, id, beforeId),
    ),
    procedure('editQueuedThreadFollowUp', ({ threadId, id, ...change }) => {
      refuseOverlongMessage(change)
      followUps.edit(threadId, id, change)
    }),
    procedure('steerQueuedThreadFollowUp', ({ threadId, id, expectedStagedAt }) => {
      followUps.requireAsSeen(threadId, id, expectedStagedAt)
      return threads.steerQueued(threadId, id)
    }),
    procedure('pauseThreadFollowUps', ({ threadId }) => followUps.pause(threadId)),
    procedure('resumeThreadFollowUps', async ({ threadId }) => {
      await requireThreadFolders(host, threadId)
      const thread = requireChat(threadId)
      followUps.resume(threadId)
      // After a restart of the host, no agent is running that could take the messages.
      if (threads.isLive(threadId)) threads.wake(threadId)
      else threads.launch(thread, { prompt: '', config: thread.config })
    }),
    procedure('getThreadSnapshots', () =>
      threads.liveThreadIds().flatMap((threadId) => {
        const thread = host.catalog.thread(threadId)
        if (!thread) return []
        const { status, attention, agentKind, config, sessionRef, canResumeWithConfig } = thread
        const { turnId, updatedAt } = thread
        const state = { status, attention, agentKind, config, sessionRef, canResumeWithConfig }
        const launchConfig = threads.launchConfigOf(threadId)
        return {
          threadId,
          ...state,
          turnId,
          updatedAt,
          launchConfig,
          threadStatusSource: 'server' as const,
          ...threads.liveFieldsOf(threadId),
        }
      }),
    ),
    procedure('closeThreadConfirmed', async ({ threadId }) => {
      await threads.close(threadId)
      return { confirmed: true }
    }),
    procedure('getThreadFollowUpQueue', ({ threadId }) => followUps.queue(threadId)),
    procedure('invokeThreadSessionAction', ({ threadId, actionId, payload }) =>
      threads.runTaskAction(threadId, actionId, payload),
    ),
    procedure(
      'readThreadBackgroundTasks',
      ({ threadId }) => parts.histories.states.read(threadId).backgroundTasks ?? [],
    ),
    // Return no history, because clients already have it: the steps of sub-agents are items of their thread.
    procedure('subagentSubscribe', ({ threadId }) => {
      requireThread(host, threadId)
      return { history: [] }
    }),
    procedure('cancelCrossagentRun', ({ threadId, runId }) => threads.cancelRun(threadId, runId)),
    procedure('extractContext', (request, { signal }) => extractContext(parts, request, signal)),
    procedure('subagentUnsubscribe', () => undefined),
    procedure('startThread', async (start) => {
      if (!(await mayStartAgent(host, start))) return { threadId: start.threadId }
      parts.feed.flush()
      return host.store.transaction(() => startThread(parts, start))
    }),
    procedure('ensureThreadRunning', async ({ threadId, ...start }) => {
      if (!(await mayStartAgent(host, { threadId, ...start }))) return { threadId }
      const { config } = withHeldPermissions(host, threadId, start)
      threads.launch(requireThread(host, threadId), { prompt: '', config })
      return { threadId }
    }),
  ]
}
