import type {
  HostCompletedTurn,
  RuntimeEvent,
} from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Store } from '../store/openStore.ts'
import { createItemStore, type ItemStore } from './itemStore.ts'
import { createThreadStateStore, type ThreadStateStore } from './threadStateStore.ts'
import { createTurnStore, type TurnStore } from './turnStore.ts'

/** The stored conversations of all threads. They are updated with the events of agents and users. */
export type Histories = {
  items: ItemStore
  turns: TurnStore
  states: ThreadStateStore
  /** Applies events to a thread's history, in the same way as clients apply them to their timelines. */
  apply(threadId: string, events: readonly RuntimeEvent[]): void
  /** Records when the agent worked. The time is shown after the newest item. */
  addTurn(threadId: string, turn: Omit<HostCompletedTurn, 'anchorItemId'>): HostCompletedTurn
  /** Copies a conversation up to a position. */
  copy(fromThreadId: string, toThreadId: string, throughPosition: number): void
  remove(threadId: string): void
}

export function createHistories(store: Store): Histories {
  const items = createItemStore(store)
  const turns = createTurnStore(store)
  const states = createThreadStateStore(store)

  function applyEvent(threadId: string, event: RuntimeEvent): void {
    switch (event.type) {
      case 'item.started':
        // The thread continues with another agent. Remove the former agent's value, because the new one has
        // its own context, and will report how full that is.
        if (event.itemType === 'provider_handoff') states.write(threadId, { contextUsage: undefined })
        return items.start(threadId, {
          id: event.itemId,
          type: event.itemType,
          payload: event.payload,
          parentItemId: event.parentItemId,
        })
      case 'item.updated':
        if (event.payload.subAgentBackground === true) states.write(threadId, { hasBackgroundAgents: true })
        return items.update(threadId, event.itemId, event.payload)
      case 'item.completed':
        return items.complete(threadId, event.itemId, event.payload)
      case 'content.delta':
        return items.append(threadId, event.itemId, event.stream, event.delta, event.replace === true)
      case 'runtime.truncated': {
        const kept = items.get(threadId, event.itemId)
        if (kept) items.remove(threadId, idsAfter(threadId, kept.position))
        turns.removeAnchored(threadId, new Set(event.removedCompletedTurnAnchors))
        return undefined
      }
      case 'turn.started':
        return states.write(threadId, { openTurnStartedAt: new Date().toISOString() })
      case 'turn.completed':
        if (event.state === 'interrupted' || event.state === 'cancelled') dropLastThoughts(threadId)
        return states.write(threadId, { openTurnStartedAt: undefined })
      case 'context.updated': {
        const { contextUsage } = states.read(threadId)
        return states.write(threadId, { contextUsage: { ...contextUsage, ...event.usage } })
      }
      case 'background_tasks.changed':
        if (!event.tasks) return undefined
        return states.write(threadId, { backgroundTasks: event.tasks.length ? event.tasks : undefined })
      case 'session.exited':
        return states.write(threadId, { backgroundTasks: undefined, hasBackgroundAgents: undefined })
      default:
        // Requests to the user, such as for a permission, aren't stored, because they end with the agent that
        // asks. Other events change nothing that is stored.
        return undefined
    }
  }

  function dropLastThoughts(threadId: string): void {
    const thoughts: string[] = []
    for (const { item } of items.backwards(threadId)) {
      if (item.parentItemId || item.type === 'plan' || item.type === 'error') continue
      if (item.type !== 'reasoning') break
      thoughts.push(item.id)
    }
    items.remove(threadId, thoughts)
  }

  function idsAfter(threadId: string, position: number): string[] {
    const ids: string[] = []
    for (const placed of items.backwards(threadId)) {
      if (placed.position <= position) break
      ids.push(placed.item.id)
    }
    return ids
  }

  return {
    items,
    turns,
    states,
    apply: (threadId, events) =>
      store.transaction(() => {
        for (const event of events) applyEvent(threadId, event)
        states.touch(threadId)
      }),
    addTurn(threadId, times) {
      const turn = { ...times, anchorItemId: items.newest(threadId) ?? null }
      turns.add(threadId, turn)
      return turn
    },
    copy: (from, to, throughPosition) =>
      store.transaction(() => {
        items.copy(from, to, throughPosition)
        turns.copy(from, to)
        states.touch(to)
      }),
    remove: (threadId) =>
      store.transaction(() => {
        items.removeAll(threadId)
        turns.removeAll(threadId)
        states.remove(threadId)
      }),
  }
}
