import { randomUUID } from 'node:crypto'
import type { FollowUp, FollowUpQueue } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { PromptSegment } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { SteerInput } from '../../renderer/contracts/records/threads/threadInput.ts'
import type { HostContext } from '../hostContext.ts'
import type { Histories } from '../history/histories.ts'
import { HostError } from '../http/hostError.ts'

/** A message that waits for the agent, with how it is to be answered. */
export type WaitingInput = FollowUp &
  Pick<SteerInput, 'config' | 'clientContext'> & { segments?: PromptSegment[] }

/**
 * What the user wrote while the agent worked: one message for the running turn, and a queue for afterwards.
 * Both are stored, and every change is told to all clients.
 */
export type FollowUps = {
  queue(threadId: string): FollowUpQueue | null
  add(input: SteerInput): void
  remove(threadId: string, id: string): void
  /** Null moves to the end. */
  move(threadId: string, id: string, beforeId: string | null): void
  edit(
    threadId: string,
    id: string,
    change: { expectedStagedAt: unknown; prompt: string; segments?: PromptSegment[] },
  ): void
  pause(threadId: string): void
  resume(threadId: string): void
  /** Takes a message out of the queue, to be sent now. */
  take(threadId: string, id: string): WaitingInput
  steer(threadId: string, input: WaitingInput | null): void
  /** The next message to send: the one meant for the running turn first. */
  next(threadId: string): WaitingInput | undefined
}

export function toWaitingInput({ threadId: _thread, ...input }: SteerInput): WaitingInput {
  return { id: randomUUID(), stagedAt: Date.now(), ...input }
}

export function createFollowUps({ events }: HostContext, { states }: Histories): FollowUps {
  const read = (threadId: string) => states.read(threadId).followUps ?? { items: [], paused: false }

  function write(threadId: string, queue: FollowUpQueue): void {
    const isEmpty = queue.items.length === 0
    states.write(threadId, { followUps: isEmpty ? undefined : queue })
    events.publish({ type: 'thread-follow-up-queue', threadId, queue: isEmpty ? null : queue })
  }

  function find(threadId: string, id: string): { queue: FollowUpQueue; item: WaitingInput } {
    const queue = read(threadId)
    const item = queue.items.find((candidate) => candidate.id === id)
    if (!item) throw new HostError(404, 'follow_up_not_found', `Queued follow-up not found: ${id}.`)
    return { queue, item: item as WaitingInput }
  }

  const without = (queue: FollowUpQueue, id: string) => queue.items.filter((item) => item.id !== id)

  function steer(threadId: string, input: WaitingInput | null): void {
    states.write(threadId, { pendingSteer: input ?? undefined })
    events.publish({ type: 'thread-pending-steer', threadId, pending: input })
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
      write(input.threadId, { ...queue, items: [...queue.items, toWaitingInput(input)] })
    },
    remove: (threadId, id) => void take(threadId, id),
    move(threadId, id, beforeId) {
      const { queue, item } = find(threadId, id)
      const items = without(queue, id)
      const place = items.findIndex((candidate) => candidate.id === beforeId)
      items.splice(place < 0 ? items.length : place, 0, item)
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
      write(threadId, { ...queue, items: queue.items.map((other) => (other.id === id ? edited : other)) })
    },
    pause: (threadId) => write(threadId, { ...read(threadId), paused: true }),
    resume: (threadId) => write(threadId, { ...read(threadId), paused: false }),
    take,
    steer,
    next(threadId) {
      const { pendingSteer, followUps } = states.read(threadId)
      if (pendingSteer) {
        steer(threadId, null)
        return pendingSteer as WaitingInput
      }
      const [first] = followUps?.items ?? []
      return first && !followUps?.paused ? take(threadId, first.id) : undefined
    },
  }
}
