import { randomUUID } from 'node:crypto'
import type { FollowUp, FollowUpQueue } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { PromptSegment } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { SteerInput, ThreadInput } from '../../renderer/contracts/records/threads/threadInput.ts'
import { FOLLOW_UP_GONE_CODE } from '../../renderer/contracts/wire/names.ts'
import type { HostContext } from '../hostContext.ts'
import type { Histories } from '../history/histories.ts'
import { HostError } from '../http/hostError.ts'
import { fitsFrame } from './fitEvents.ts'

/** A message that waits for the agent, with the settings for its turn. */
export type WaitingInput = FollowUp &
  Omit<ThreadInput, 'threadId' | 'prompt' | 'segments'> & {
    segments?: PromptSegment[]
    /** The user sent this message instead of queueing it, so a paused queue doesn't hold it back. */
    skipsPause?: boolean
    /**
     * The user sent this message for the running turn. It waits here until the agent has read another message
     * for that turn.
     */
    steers?: boolean
    /** The user sent this message, but the agent was stopped before it read it. */
    cameBack?: boolean
  }

/**
 * Messages that the user wrote while the agent worked: the steering message, which is for the running turn,
 * and a queue for later turns. Both are stored, and every change is sent to all clients.
 */
export type FollowUps = {
  queue(threadId: string): FollowUpQueue | null
  add(input: SteerInput): void
  /**
   * Queues a message that the user has sent while the agent works. It goes to the end, but before paused
   * messages, because the user wants it sent now. With `steers`, it goes to the front, after earlier ones
   * like it.
   */
  addSent(input: ThreadInput, mark?: Pick<WaitingInput, 'steers'>): void
  /** Whether the message with this id is still waiting. */
  holds(threadId: string, userMessageItemId: string): boolean
  /**
   * Throws if the message was rewritten since the client read it with this `stagedAt`. Older clients send none.
   */
  requireAsSeen(threadId: string, id: string, stagedAt: unknown): void
  remove(threadId: string, id: string): void
  /** Removes a message that the agent has read, from wherever it waits. */
  forget(threadId: string, id: string): void
  /** Moves a queued message before another one, or to the end if `beforeId` is null. */
  move(threadId: string, id: string, beforeId: string | null): void
  edit(
    threadId: string,
    id: string,
    change: { expectedStagedAt: unknown; prompt: string; segments?: PromptSegment[] },
  ): void
  /** Changes the settings of all waiting messages. */
  reconfigure(threadId: string, change: (config: ThreadConfig) => ThreadConfig): void
  pause(threadId: string): void
  resume(threadId: string): void
  /**
   * Pauses the queue. A message that was meant for the running turn goes to the queue's front, because that
   * turn is over.
   */
  pauseIncludingSteering(threadId: string): void
  /**
   * Turns a queued message into the steering message, which the agent gets during its turn. If the agent
   * hasn't read an earlier one yet, the message waits for that.
   */
  promote(threadId: string, id: string): void
  steer(threadId: string, input: WaitingInput | null): void
  steering(threadId: string): WaitingInput | undefined
  /**
   * Takes the next message to send: first the one that was meant for a running turn, then those in the queue.
   * The caller must record it in the same transaction.
   */
  next(threadId: string): WaitingInput | undefined
}

export function toWaitingInput({ threadId: _thread, ...input }: ThreadInput): WaitingInput {
  const id = randomUUID()
  return { id, stagedAt: Date.now(), ...input, userMessageItemId: input.userMessageItemId ?? `user-${id}` }
}

/** Returns the index after the last queued message with this mark. */
const placeAfter = (items: FollowUpQueue['items'], mark: 'steers' | 'skipsPause') =>
  items.findLastIndex((item) => item[mark]) + 1

export function createFollowUps({ events, store }: HostContext, { states }: Histories): FollowUps {
  const read = (threadId: string) => states.read(threadId).followUps ?? { items: [], paused: false }

  function write(threadId: string, queue: FollowUpQueue): void {
    const isEmpty = queue.items.length === 0
    states.write(threadId, { followUps: isEmpty ? undefined : queue })
    store.afterCommit(() =>
      events.publish({ type: 'thread-follow-up-queue', threadId, queue: isEmpty ? null : queue }),
    )
  }

  /**
   * Stores a queue that has grown. Throws if it has become too large, because
   * clients get the whole queue in one frame.
   */
  function writeGrown(threadId: string, queue: FollowUpQueue): void {
    if (!fitsFrame(queue)) {
      throw new HostError(
        413,
        'queue_too_large',
        'The queue is full. Wait until the agent has read some of it.',
      )
    }
    // A request to delete or revert the thread may have been made before this message was written.
    states.write(threadId, { writtenAt: { epoch: events.epoch, seq: events.seq } })
    write(threadId, queue)
  }

  /**
   * Pauses the queue and sorts it. First come the messages that an earlier pause has put back, then those
   * that were meant for the running turn or sent past a paused queue, and last all others.
   */
  function pause(threadId: string, pending: readonly WaitingInput[] = []): void {
    const queue = read(threadId)
    const items = queue.items as WaitingInput[]
    const wasAhead = (item: WaitingInput) => item.steers || (queue.paused && item.skipsPause)
    const sent = [...pending, ...items.filter(wasAhead)].map((item) => ({ ...item, cameBack: true }))
    const held = items.filter((item) => !wasAhead(item))
    const place = held.findLastIndex((item) => item.cameBack) + 1
    const all = held.toSpliced(place, 0, ...sent)
    write(threadId, { items: all.map(({ skipsPause: _no, steers: _nor, ...item }) => item), paused: true })
  }

  const steering = (threadId: string) => states.read(threadId).pendingSteer as WaitingInput | undefined

  function find(threadId: string, id: string): { queue: FollowUpQueue; item: WaitingInput } {
    const queue = read(threadId)
    const item = queue.items.find((candidate) => candidate.id === id)
    if (!item) throw new HostError(404, FOLLOW_UP_GONE_CODE, `Queued follow-up not found: ${id}.`)
    return { queue, item: item as WaitingInput }
  }

  const without = (queue: FollowUpQueue, id: string) => queue.items.filter((item) => item.id !== id)

  function steer(threadId: string, input: WaitingInput | null): void {
    states.write(threadId, { pendingSteer: input ?? undefined })
    store.afterCommit(() => events.publish({ type: 'thread-pending-steer', threadId, pending: input }))
  }

  function take(threadId: string, id: string): WaitingInput {
    const { queue, item } = find(threadId, id)
    write(threadId, { ...queue, items: without(queue, id) })
    return item
  }

  return {
    queue: (threadId) => states.read(threadId).followUps ?? null,
    add(input) {
      const queue = read(input.threadId)
      writeGrown(input.threadId, { ...queue, items: [...queue.items, toWaitingInput(input)] })
    },
    addSent(input, mark) {
      const queue = read(input.threadId)
      const after = (kind: 'steers' | 'skipsPause') => placeAfter(queue.items, kind)
      const place = mark?.steers ? after('steers') : queue.paused ? after('skipsPause') : queue.items.length
      const items = queue.items.toSpliced(place, 0, { ...toWaitingInput(input), ...mark, skipsPause: true })
      writeGrown(input.threadId, { ...queue, items })
    },
    holds: (threadId, itemId) =>
      [steering(threadId), ...read(threadId).items].some((item) => item?.userMessageItemId === itemId),
    requireAsSeen(threadId, id, stagedAt) {
      if (stagedAt === undefined || find(threadId, id).item.stagedAt === stagedAt) return
      const message = 'This message was changed elsewhere in the meantime. Look at it, then try again.'
      throw new HostError(409, 'follow_up_changed', message)
    },
    remove: (threadId, id) => void take(threadId, id),
    forget(threadId, id) {
      if (steering(threadId)?.id === id) steer(threadId, null)
      else if (read(threadId).items.some((item) => item.id === id)) take(threadId, id)
    },
    move(threadId, id, beforeId) {
      const { queue, item } = find(threadId, id)
      const items = without(queue, id)
      const place = items.findIndex((candidate) => candidate.id === beforeId)
      // `cameBack` marks the messages that a stopped agent didn't read, and keeps them together in the queue.
      // The user has now moved this message, so remove the mark.
      items.splice(place < 0 ? items.length : place, 0, { ...item, cameBack: undefined })
      write(threadId, { ...queue, items })
    },
    edit(threadId, id, { expectedStagedAt, prompt, segments }) {
      const { queue, item } = find(threadId, id)
      if (item.stagedAt !== expectedStagedAt) {
        throw new HostError(
          409,
          'follow_up_changed',
          'This queued follow-up changed. Reopen it before saving.',
        )
      }
      const edited = { ...item, prompt, segments, stagedAt: Date.now() }
      writeGrown(threadId, {
        ...queue,
        items: queue.items.map((other) => (other.id === id ? edited : other)),
      })
    },
    reconfigure(threadId, change) {
      const reconfigured = (input: WaitingInput) => ({ ...input, config: change(input.config) })
      const pending = steering(threadId)
      if (pending) steer(threadId, reconfigured(pending))
      const queue = read(threadId)
      if (queue.items.length > 0)
        write(threadId, { ...queue, items: (queue.items as WaitingInput[]).map(reconfigured) })
    },
    pause: (threadId) => pause(threadId),
    resume: (threadId) => write(threadId, { ...read(threadId), paused: false }),
    pauseIncludingSteering(threadId) {
      const pending = steering(threadId)
      if (!pending && read(threadId).items.length === 0) return
      store.transaction(() => {
        pause(threadId, pending && [pending])
        if (pending) steer(threadId, null)
      })
    },
    promote: (threadId, id) =>
      store.transaction(() => {
        const { queue, item } = find(threadId, id)
        const items = without(queue, id)
        if (steering(threadId)) {
          if (item.steers) return
          const next = { ...item, steers: true, skipsPause: true }
          return write(threadId, { ...queue, items: items.toSpliced(placeAfter(items, 'steers'), 0, next) })
        }
        write(threadId, { ...queue, items })
        steer(threadId, item)
      }),
    steer,
    steering,
    next(threadId) {
      const pending = steering(threadId)
      if (pending) {
        steer(threadId, null)
        return pending
      }
      const { items, paused } = read(threadId)
      const first = items.find((item) => !paused || item.skipsPause)
      return first && take(threadId, first.id)
    },
  }
}
