import { randomUUID } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { isThreadAtRest } from '../../renderer/contracts/records/threads/threadStatus.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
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

/** The worktree that is being created for a thread. If the thread needs none, `made` resolves at once. */
type Place = { made: Promise<void>; ending: AbortController; setUp?: RunningSetUp | undefined }
type MakePlace = (signal: AbortSignal, onSetUp: (setUp: RunningSetUp | undefined) => void) => Promise<void>

/** The start of an agent that waits for its worktree and its adapter. */
type Launch = { place: Place; adapter?: Promise<void> | undefined; start(thread: Thread): void }

/**
 * Starts new threads without the help of a client: creates the worktree, sets it up, installs the program
 * that connects the agent if it is missing, and sends the first message. Messages that arrive in the meantime
 * are queued. If the user switches to another agent, that one starts instead. If the host ends halfway, the
 * message is shown as unsent, and sending it again continues from there.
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
    const { id: threadId, agentKind } = thread
    // The id tells `launch` later that the message is in the history already.
    const input = { ...asked, userMessageItemId: asked.userMessageItemId ?? `user-${randomUUID()}` }
    threads.hold(thread, input)
    store.afterCommit(() => {
      // The former agent would otherwise work on, and keep the new one from getting the message.
      threads.unload(threadId)
      const adapter = lacksAdapter(thread) ? adapters.provide(agentKind) : undefined
      ignoreFailure(adapter) // Its failure is handled where it is awaited.
      const place =
        underWay.get(threadId)?.place ??
        beginPlace((signal, onSetUp) => makePlace(parts, threadId, signal, onSetUp))
      void bringOn(threadId, { place, adapter, start: (ready) => startAgent(ready, input) })
    })
  }

  /** Programs that run in a terminal need no adapter. */
  const lacksAdapter = ({ agentKind, presentationMode }: Thread) =>
    presentationMode !== 'terminal' && adapters.isMissing(agentKind)

  function beginPlace(make: MakePlace): Place {
    const ending = new AbortController()
    const place: Place = { ending, made: Promise.resolve() }
    place.made = make(ending.signal, (setUp) => (place.setUp = setUp))
    return place
  }

  /** Starts the agent once everything is there, unless the user has stopped or replaced it before. */
  async function bringOn(threadId: string, launch: Launch): Promise<void> {
    underWay.set(threadId, launch)
    const isLatest = () => underWay.get(threadId) === launch
    const isWanted = () => isLatest() && catalog.thread(threadId)?.archived === false
    try {
      await launch.place.made
      await launch.adapter
      if (isWanted()) launch.start(requireThread(host, threadId))
    } catch (error) {
      if (isWanted()) giveUp(threadId, error)
    } finally {
      if (isLatest()) underWay.delete(threadId)
    }
  }

  function giveUp(threadId: string, error: unknown): void {
    log('threads', `A thread could not start: ${String(error)}`)
    threads.giveUp(threadId, agentErrorMessage(error) ?? 'The thread could not start.')
  }

  function startAgent(thread: Thread, input: Omit<LaunchInput, 'config'>): void {
    const isTerminal = thread.presentationMode === 'terminal'
    const waiting = isTerminal ? waitingFor(thread.id) : []
    // The user may have changed the permissions in the meantime, so use the thread's present settings.
    threads.launch(thread, { ...input, config: thread.config })
    // An agent that runs in a terminal doesn't ask the host for the next message, so send all queued ones
    // now.
    for (const next of waiting) {
      followUps.forget(thread.id, next.id)
      threads.send({ ...next, threadId: thread.id })
    }
  }

  function waitingFor(threadId: string): WaitingInput[] {
    const steering = followUps.steering(threadId)
    const queued = (followUps.queue(threadId)?.items ?? []) as WaitingInput[]
    return steering ? [steering, ...queued] : queued
  }

  /** Whether a waiting message is to be sent as soon as there is an agent. */
  function hasNext(threadId: string): boolean {
    if (followUps.steering(threadId)) return true
    const isPaused = followUps.queue(threadId)?.paused
    return waitingFor(threadId).some(({ skipsPause }) => !isPaused || skipsPause)
  }

  /**
   * Moves the thread to its new worktree, or continues a move that was cut off. Resolves
   * once the worktree exists.
   */
  function goOnMoving(threadId: string, hadAgent: boolean): Promise<PlaceTaken> {
    return new Promise((resolve, reject) => {
      const place = beginPlace(async (signal, onSetUp) => {
        try {
          await threads.close(threadId)
          if (hadAgent && !signal.aborted)
            feed.update(threadId, { status: 'launching', attention: 'working' })
          await makePlace(parts, threadId, signal, onSetUp, resolve)
        } catch (error) {
          endFailedMove(threadId)
          reject(error as Error)
        }
      })
      void bringOn(threadId, {
        place,
        start(thread) {
          if (hadAgent || hasNext(threadId)) startAgent(thread, { prompt: '' })
        },
      })
    })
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

  function stop(threadId: string): void {
    const launch = underWay.get(threadId)
    if (!launch) return
    launch.place.ending.abort()
    underWay.delete(threadId)
    // While a thread moves to a worktree, its agent isn't running, so `threads` wouldn't pause the queue.
    followUps.pauseIncludingSteering(threadId)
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
      const { prompt, segments, userMessageItemId, isHandoff } = input
      const hasMessage = Boolean(prompt || segments?.length || userMessageItemId)
      const isSwitch = isHandoff && hasMessage
      if (!isSwitch && queue({ ...input, threadId: thread.id })) return
      const isAwaited = hasMessage || hasNext(thread.id)
      if (isAwaited && leaveLostWorktree(thread.id))
        states.write(thread.id, { newPlace: { createBranch: false, transferUncommitted: false } })
      const lacksPlace = states.read(thread.id).newPlace !== undefined
      if (isAwaited && (lacksPlace || lacksAdapter(thread) || underWay.has(thread.id)))
        return store.transaction(() => hold(thread, input))
      // When the user opens a thread, its window launches it without a message, to start the agent early. Don't
      // create a worktree or install anything just for that.
      if (!lacksPlace || thread.presentationMode === 'terminal') threads.launch(thread, input)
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
    async steerQueued(threadId, id) {
      if (underWay.has(threadId)) followUps.promote(threadId, id)
      else await threads.steerQueued(threadId, id)
    },
    runTaskAction(threadId, actionId, payload) {
      const setUp = underWay.get(threadId)?.place.setUp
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
