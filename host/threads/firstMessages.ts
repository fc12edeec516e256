import { randomUUID } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { isThreadAtRest } from '../../renderer/contracts/records/threads/threadStatus.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { withPermissions } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { ThreadInput } from '../../renderer/contracts/records/threads/threadInput.ts'
import { agentErrorMessage } from '../agents/agentErrorMessage.ts'
import { actOnTask } from '../agents/backgroundCommands.ts'
import type { Adapters } from '../agents/install/installAgent.ts'
import { errorItem } from '../agents/updateMapper.ts'
import { HostError } from '../http/hostError.ts'
import type { WaitingInput } from './followUps.ts'
import { hasLostWorktree, makePlace, type RunningSetUp } from './newPlace.ts'
import { requireThread } from './threadCommands.ts'
import type { FirstMessages, TerminalThreads, ThreadParts, ThreadSupervisor } from './threadParts.ts'
import type { LaunchInput } from './launchInput.ts'
import type { PlaceTaken } from './placeOfThread.ts'

type Inner = ThreadSupervisor & TerminalThreads
type Launch = { input: LaunchInput; ending: AbortController; setUp?: RunningSetUp | undefined }

/**
 * Starts new threads without the help of a client: creates the worktree, sets it up, installs the program
 * that connects the agent if it is missing, and sends the first message. Messages that arrive in the meantime
 * are queued. If the host ends halfway, the message is shown as unsent, and sending it again continues from
 * there.
 */
export function withFirstMessages(
  threads: Inner,
  parts: Pick<ThreadParts, 'host' | 'histories' | 'feed' | 'followUps'> & { adapters: Adapters },
): Inner & FirstMessages {
  const { host, histories, feed, followUps, adapters } = parts
  const { catalog, events, store, log } = host
  const { states } = histories
  const underWay = new Map<string, Launch>()

  function hold(thread: Thread, asked: LaunchInput): void {
    // The id tells `launch` later that the message is in the history already.
    const input = { ...asked, userMessageItemId: asked.userMessageItemId ?? `user-${randomUUID()}` }
    threads.hold(thread, input)
    store.afterCommit(() => void bringOn(thread.id, input))
  }

  async function bringOn(threadId: string, input: LaunchInput): Promise<void> {
    const launch: Launch = { input, ending: new AbortController() }
    underWay.set(threadId, launch)
    const { signal } = launch.ending
    const isWanted = () => !signal.aborted && catalog.thread(threadId)?.archived === false
    try {
      const provideAdapter = () => adapters.provide(requireThread(host, threadId).agentKind)
      ignoreFailure(provideAdapter())
      await makePlace(parts, threadId, signal, (setUp) => {
        launch.setUp = setUp
      })
      // In the meantime, the installation may have failed, or the user may have chosen another agent.
      await provideAdapter()
      forget(threadId, launch)
      if (isWanted()) startAgent(catalog.thread(threadId)!, launch.input)
    } catch (error) {
      forget(threadId, launch)
      if (isWanted()) giveUp(threadId, error)
    }
  }

  function giveUp(threadId: string, error: unknown): void {
    log('threads', `A thread could not start: ${String(error)}`)
    threads.giveUp(threadId, agentErrorMessage(error) ?? 'The thread could not start.')
  }

  function startAgent(thread: Thread, input: LaunchInput): void {
    const isTerminal = thread.presentationMode === 'terminal'
    const waiting = isTerminal ? waitingFor(thread.id) : []
    threads.launch(thread, input)
    // An agent that runs in a terminal doesn't ask the host for the next message, so send all queued ones
    // now.
    for (const next of waiting) {
      followUps.remove(thread.id, next.id)
      threads.send({ ...next, threadId: thread.id })
    }
  }

  const waitingFor = (threadId: string) => (followUps.queue(threadId)?.items ?? []) as WaitingInput[]

  /**
   * Moves the thread to its new worktree, or continues a move that was cut off. Resolves
   * once the worktree exists.
   */
  function goOnMoving(threadId: string, hadAgent: boolean): Promise<PlaceTaken> {
    const { config } = requireThread(host, threadId)
    const launch: Launch = { input: { prompt: '', config }, ending: new AbortController() }
    underWay.set(threadId, launch)
    const { signal } = launch.ending
    const onSetUp = (setUp: RunningSetUp | undefined) => {
      launch.setUp = setUp
    }

    async function run(onTaken: (taken: PlaceTaken) => void): Promise<void> {
      try {
        await threads.close(threadId)
        if (hadAgent && !signal.aborted) feed.update(threadId, { status: 'launching', attention: 'working' })
        await makePlace(parts, threadId, signal, onSetUp, onTaken)
      } catch (error) {
        endFailedMove(threadId)
        throw error
      } finally {
        forget(threadId, launch)
        const thread = catalog.thread(threadId)
        const isAwaited = hadAgent || waitingFor(threadId).some(({ skipsPause }) => skipsPause)
        try {
          if (thread && !thread.archived && !signal.aborted && isAwaited) startAgent(thread, launch.input)
        } catch (error) {
          // While the worktree was being created, other agents may have reached the limit of running agents,
          // so that this one can't start.
          giveUp(threadId, error)
        }
      }
    }
    return new Promise((resolve, reject) => void run(resolve).catch(reject))
  }

  /**
   * After a failed move to a worktree, keeps the thread in the project's folder. If only moving the
   * uncommitted changes has failed, the thread works in the worktree from now on.
   */
  function endFailedMove(threadId: string): void {
    const thread = catalog.thread(threadId)
    if (!thread || thread.worktreePath) return
    const worktreePath = states.read(threadId).newPlace?.path
    const { worktreeBranch: _none, ...row } = thread
    store.transaction(() => {
      states.write(threadId, { newPlace: undefined })
      catalog.saveThread(worktreePath ? { ...thread, worktreePath } : row)
    })
    events.publish({ type: 'remote-threads-changed' })
  }

  /** Call when a launch is over. Another one may have replaced it. */
  function forget(threadId: string, launch: Launch): void {
    if (underWay.get(threadId) === launch) underWay.delete(threadId)
  }

  function stop(threadId: string): void {
    underWay.get(threadId)?.ending.abort()
    underWay.delete(threadId)
  }

  /**
   * Queues a message for a thread whose worktree or agent is still being prepared.
   * Returns false for other threads.
   */
  function queue(input: ThreadInput): boolean {
    if (!underWay.has(input.threadId)) return false
    const { threadId, userMessageItemId: itemId } = input
    const isKnown =
      itemId !== undefined &&
      (histories.items.get(threadId, itemId) !== undefined || followUps.holds(threadId, itemId))
    if (!isKnown && (input.prompt || input.segments?.length)) followUps.addSent(input)
    return true
  }

  /**
   * If the thread's worktree was deleted, ends its agent, which can't do anything there. Returns
   * whether the worktree has to be restored.
   */
  function leaveLostWorktree(threadId: string): boolean {
    const thread = catalog.thread(threadId)
    if (!thread || !isThreadAtRest(thread) || !hasLostWorktree(thread)) return false
    // Don't end an agent that runs in a terminal, because the user can see it there, and end it.
    if (thread.presentationMode === 'terminal' && threads.isLive(threadId)) return false
    // Don't use `close()`, which would give up the message that is about to restore the worktree.
    threads.unload(threadId)
    return true
  }

  return {
    ...threads,
    begin(thread, { newWorktree, ...message }) {
      const input = { ...message, config: thread.config }
      if (newWorktree) states.write(thread.id, { newPlace: newWorktree })
      if (thread.presentationMode === 'terminal' && !newWorktree) threads.launch(thread, input)
      else hold(thread, input)
    },
    async moveToWorktree(threadId, { branch, ...place }) {
      const thread = requireThread(host, threadId)
      if (underWay.has(threadId))
        throw new HostError(409, 'thread_starting', "A thread can't be moved while it starts.")
      if (thread.worktreePath)
        throw new HostError(409, 'thread_in_worktree', 'This thread already works in a worktree.')
      const hadAgent = threads.isLive(threadId)
      store.transaction(() => {
        states.write(threadId, { newPlace: { ...place, createBranch: true, isMove: true } })
        catalog.saveThread({ ...thread, worktreeBranch: branch })
      })
      events.publish({ type: 'remote-threads-changed' })
      return goOnMoving(threadId, hadAgent)
    },
    finishMoves() {
      for (const { id, worktreeBranch, worktreePath } of catalog.threads()) {
        if (!worktreeBranch || worktreePath || !states.read(id).newPlace?.isMove) continue
        goOnMoving(id, false).catch((error: unknown) => {
          const message = agentErrorMessage(error) ?? "The thread couldn't be moved to a new worktree."
          feed.record(id, errorItem(id, { message }))
        })
      }
    },
    launch(thread, input) {
      // When the user opens a thread, its window launches it without a message, to start the agent early.
      const isEmpty = !input.prompt && !input.segments?.length && !input.userMessageItemId
      // If the user switches to another agent, don't wait until the former one is installed. But do wait for
      // the worktree, which the new agent needs, too.
      const replacesAgent = input.isHandoff && !isEmpty && !states.read(thread.id).newPlace
      if (replacesAgent) store.afterCommit(() => stop(thread.id))
      else if (queue({ ...input, threadId: thread.id })) return
      // Don't create a worktree just to start the agent early.
      if (!isEmpty && leaveLostWorktree(thread.id))
        states.write(thread.id, { newPlace: { createBranch: false, transferUncommitted: false } })
      const mustWait = states.read(thread.id).newPlace || adapters.isMissing(thread.agentKind)
      if (!isEmpty && mustWait) store.transaction(() => hold(thread, input))
      else threads.launch(thread, input)
    },
    send(input) {
      if (queue(input)) return
      // If the worktree was deleted, end the agent. `send` then throws, and the client sends the message
      // again through `launch`, which restores the worktree.
      leaveLostWorktree(input.threadId)
      threads.send(input)
    },
    async steer(input) {
      if (!queue(input)) await threads.steer(input)
    },
    setPermissions(threadId, permissions) {
      const launch = underWay.get(threadId)
      if (launch) {
        const { input } = launch
        launch.input = { ...input, config: withPermissions(input.config, permissions) }
      }
      threads.setPermissions(threadId, permissions)
    },
    runTaskAction(threadId, actionId, payload) {
      const setUp = underWay.get(threadId)?.setUp
      if (!setUp) return threads.runTaskAction(threadId, actionId, payload)
      return actOnTask(
        new Set([setUp.taskId]),
        { stop: () => setUp.stop(), output: () => ({ output: setUp.output(), truncated: false }) },
        actionId,
        payload,
      )
    },
    isLive: (threadId) => underWay.has(threadId) || threads.isLive(threadId),
    interrupt(threadId) {
      stop(threadId)
      return threads.interrupt(threadId)
    },
    close(threadId) {
      stop(threadId)
      return threads.close(threadId)
    },
    async closeAll() {
      for (const threadId of underWay.keys()) stop(threadId)
      await threads.closeAll()
    },
  }
}
