import type { ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { isTurnActiveStatus, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { withPermissions } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../renderer/contracts/records/threads/threadConfigEquality.ts'
import { NO_LIVE_SESSION_CODE, REQUEST_CLOSED_CODE } from '../../renderer/contracts/wire/names.ts'
import { errorItem } from '../agents/updateMapper.ts'
import { refuseCandidateWithoutWorktree } from '../experiments/experimentStore.ts'
import { isInside } from '../files/projectPath.ts'
import { FileCheckpoints } from '../git/fileCheckpoints.ts'
import { HostError } from '../http/hostError.ts'
import { createMemories } from '../memory/memories.ts'
import { requireRoomFor } from '../settings/requireRoomFor.ts'
import { placeIn } from './agentChoices.ts'
import { createAgentStarter } from './agentStarter.ts'
import { beginsWith, LiveThread, type LiveThreadParts, type SupervisorParts } from './liveThread.ts'
import { createMessageRecord } from './messageRecord.ts'
import { refuseOverlongMessage, toMessageContent } from './promptInput.ts'
import { requireThread } from './threadCommands.ts'
import type { ThreadSupervisor } from './threadParts.ts'
import { watchSleep } from './watchSleep.ts'

/**
 * How long the host's end waits for its agents. They are killed after about five seconds, but their last turn
 * can hang on a disk that doesn't respond. What other agents have reported must be stored all the same.
 */
const END_LIMIT_MS = 10_000

/** Keeps the live threads, and what concerns several of them: limits, worktrees and the host's end. */
export function createThreadSupervisor(parts: SupervisorParts): ThreadSupervisor {
  const { host, histories, feed, agents, followUps } = parts
  const { catalog, settings, store } = host
  const threads = new Map<string, LiveThread>()
  const stopWatchingSleep = watchSleep((sleptMs) => {
    for (const { session } of threads.values()) session?.noteSleep(sleptMs)
  })
  const reverting = new Set<string>()
  /** Worktrees that are being deleted. One is listed twice if two requests are deleting it. */
  const leaving: string[] = []
  const starter = createAgentStarter(host, agents)
  const messages = createMessageRecord(parts)
  let isEnding = false
  const shared: LiveThreadParts = {
    ...parts,
    starter,
    messages,
    live: threads,
    checkpoints: new FileCheckpoints(store),
    memories: createMemories(store),
    locationOf,
    makeRoomForAgent,
    isHostEnding: () => isEnding,
  }

  const threadOf = (threadId: string) => threads.get(threadId) ?? new LiveThread(threadId, shared)

  const sessionOf = (threadId: string) => threads.get(threadId)?.session

  const liveThreadIds = () => [...threads].flatMap(([threadId, { isLive }]) => (isLive ? threadId : []))

  const isLeaving = ({ worktreePath }: Thread) =>
    worktreePath !== undefined && leaving.some((worktree) => isInside(worktree, worktreePath))

  function refuseWhileAway(threadId: string): void {
    const thread = catalog.thread(threadId)
    if (thread && isLeaving(thread)) refuseLeaving()
    if (!reverting.has(threadId)) return
    const message = 'This thread is being reverted to an earlier message. Try again in a moment.'
    throw new HostError(409, 'thread_taken_back', message)
  }

  function refuseLeaving(): never {
    const message = 'The worktree of this thread is being deleted, so your message was not sent.'
    throw new HostError(409, 'worktree_leaving', message)
  }

  function locationOf(thread: Thread): ProjectLocation {
    const { projectId, worktreePath, worktreeBranch } = thread
    refuseCandidateWithoutWorktree(store, thread)
    if (isLeaving(thread)) refuseLeaving()
    // The worktree is still being created, or its creation has failed. Don't fall back to the project's
    // folder: the user doesn't want the agent there.
    if (worktreeBranch && !worktreePath) {
      throw new HostError(
        409,
        'thread_without_worktree',
        'The worktree of this thread is missing. Move the thread to a new worktree, or start another one.',
      )
    }
    const project = catalog.project(projectId)
    if (!project)
      throw new HostError(404, 'project_not_found', 'The project of this thread no longer exists.')
    return placeIn(project, thread)
  }

  /** Threads whose agents run but have nothing to do, the longest idle first. */
  function idleThreads(): Thread[] {
    return [...threads]
      .flatMap(([threadId, { isIdle }]) => (isIdle && catalog.thread(threadId)) || [])
      .filter(({ id, status }) => !isTurnActiveStatus(status) && !histories.states.read(id).backgroundTasks)
      .sort((a, b) => a.updatedAt.localeCompare(b.updatedAt))
  }

  function makeRoomForAgent(): void {
    const limit = settings.read().hostResourceAdmission.maxActiveAgentSessions
    if (limit === 0) return
    for (const { id } of idleThreads()) if (liveThreadIds().length >= limit) threadOf(id).unload()
    requireRoomFor(host, 'maxActiveAgentSessions', liveThreadIds().length)
  }

  return {
    unload: (threadId) => threads.get(threadId)?.unload(),
    launch(thread, asked) {
      refuseOverlongMessage(asked)
      // Ignore launches without a message while the thread is being reverted or its worktree is being
      // deleted. Windows send them when they open a thread, to start its agent early, but the next message
      // will start it, too.
      const isAway = reverting.has(thread.id) || isLeaving(thread)
      if (isAway && toMessageContent(asked).length === 0) return
      refuseWhileAway(thread.id)
      threadOf(thread.id).launch(thread, asked)
    },
    hold(thread, input) {
      refuseOverlongMessage(input)
      refuseWhileAway(thread.id)
      messages.add(thread.id, messages.toLaunch(thread.id, input, threadOf(thread.id).isLive))
      feed.updateNow(thread.id, { ...beginsWith(input), status: 'launching' })
    },
    giveUp(threadId, reason) {
      feed.record(threadId, errorItem(threadId, { message: reason }))
      feed.update(threadId, { status: 'error', attention: 'error', errorMessage: reason })
      if (!isEnding) messages.giveUp(threadId, reason)
      followUps.pauseIncludingSteering(threadId)
    },
    askBeforeSending(threadId, reason) {
      messages.giveUp(threadId, reason)
      feed.update(threadId, { status: 'idle', attention: 'needs_reply' })
    },
    send(input) {
      refuseOverlongMessage(input)
      if (messages.isKnown(input.threadId, input)) return
      refuseWhileAway(input.threadId)
      threadOf(input.threadId).send(input)
    },
    async steer(input) {
      refuseOverlongMessage(input)
      if (messages.isKnown(input.threadId, input)) return
      refuseWhileAway(input.threadId)
      await threadOf(input.threadId).steer(input)
    },
    withdrawSteer: (threadId, id) => threadOf(threadId).withdrawSteer(id),
    async steerQueued(threadId, id) {
      const thread = threadOf(threadId)
      if (!thread.isLive) thread.requireSession()
      await thread.steerQueued(id)
    },
    setPermissions(threadId, permissions) {
      const { config } = requireThread(host, threadId)
      feed.updateNow(threadId, { config: withPermissions(config, permissions) })
      followUps.reconfigure(threadId, (config) => withPermissions(config, permissions))
      store.afterCommit(() => threads.get(threadId)?.setPermissions(permissions))
    },
    restoreConfig(threadId, usual) {
      const thread = catalog.thread(threadId)
      if (!thread) return
      const { config: borrowed } = thread
      feed.update(threadId, { config: withPermissions(usual, borrowed) })
      followUps.reconfigure(threadId, (config) =>
        threadConfigsEqual(config, withPermissions(borrowed, config))
          ? withPermissions(usual, config)
          : config,
      )
      sessionOf(threadId)?.restoreConfig(usual)
    },
    isLive: (threadId) => threads.get(threadId)?.isLive === true,
    liveThreadIds,
    wake: (threadId) => threads.get(threadId)?.wake(),
    interrupt: (threadId) => threadOf(threadId).interrupt(),
    cancelRun: async (threadId, runId) => sessionOf(threadId)?.cancelRun(runId),
    changeGoal: (change) => threadOf(change.threadId).changeGoal(change),
    close: (threadId) => threadOf(threadId).close(),
    async whileReverting(threadId, work) {
      refuseWhileAway(threadId)
      reverting.add(threadId)
      try {
        return await work()
      } finally {
        reverting.delete(threadId)
      }
    },
    async whileDeletingWorktrees(worktreePaths, work) {
      leaving.push(...worktreePaths)
      try {
        return await work()
      } finally {
        for (const path of worktreePaths) leaving.splice(leaving.indexOf(path), 1)
      }
    },
    answer(threadId, requestId, response) {
      if (sessionOf(threadId)?.answer(requestId, response)) return
      throw new HostError(404, REQUEST_CLOSED_CODE, 'The agent is no longer waiting for this answer.')
    },
    runTaskAction(threadId, actionId, payload) {
      const result = threadOf(threadId).requireSession().act(actionId, payload)
      if (result) return result
      throw new HostError(409, NO_LIVE_SESSION_CODE, 'The agent is still starting.')
    },
    liveFieldsOf: (threadId) => sessionOf(threadId)?.offers ?? {},
    launchConfigOf: (threadId) => sessionOf(threadId)?.launchConfig,
    requestItems: (threadId) => sessionOf(threadId)?.requestItems ?? [],
    locationOf: (threadId) => locationOf(requireThread(host, threadId)),
    closeIdle(since, onlyThreadId) {
      for (const { id, updatedAt } of idleThreads())
        if ((onlyThreadId ?? id) === id && Date.parse(updatedAt) <= since) threadOf(id).unload()
    },
    prewarm: starter.prewarm,
    async closeAll() {
      isEnding = true
      stopWatchingSleep()
      const ended = Promise.allSettled([...threads.values()].map((thread) => thread.closeWithHost()))
      const limit = new Promise((resolve) => setTimeout(resolve, END_LIMIT_MS).unref())
      await Promise.all([Promise.race([ended, limit]), starter.close()])
      feed.flush()
    },
  }
}
