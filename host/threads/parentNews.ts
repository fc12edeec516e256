import type { ClientContext } from '../../renderer/contracts/records/threads/threadInput.ts'
import type { ThreadState, ThreadStateStore } from '../history/threadStateStore.ts'
import { writeIfRoom } from '../store/diskFailure.ts'

type Snapshot = NonNullable<ClientContext['conversationSnapshot']>

const NEWS =
  'New or unfinished in the parent conversation since your last snapshot of it. The rest of that still holds.'

/**
 * Shortens the parent conversation that a side chat sends with each question to what its agent doesn't know
 * yet. Otherwise, a few questions would fill the agent's context. A new session gets everything.
 */
export type ParentNews = {
  /** Returns undefined if there is nothing new. */
  since(sessionId: string, snapshot: Snapshot): Snapshot | undefined
  noteTold(sessionId: string, snapshot: Snapshot): void
  /** Call if the agent hasn't read the last message. */
  forget(): void
}

export function followParentNews(states: ThreadStateStore, threadId: string): ParentNews {
  const write = (toldOfParent: ThreadState['toldOfParent']) =>
    writeIfRoom(() => states.write(threadId, { toldOfParent }))
  return {
    since(sessionId, snapshot) {
      const { toldOfParent: told } = states.read(threadId)
      const { text, items = [] } = snapshot
      const known = told?.sessionId === sessionId ? items.findIndex(({ id }) => id === told.itemId) : -1
      if (!told || known < 0) return snapshot
      const news = items.filter(({ id }, index) => index > known || told.openItemIds?.includes(id))
      if (news.length === 0) return undefined
      return { text: [NEWS, ...news.map(({ start, end }) => text.slice(start, end))].join('\n\n') }
    },
    noteTold(sessionId, { items = [] }) {
      const itemId = items.findLast(({ isOpen }) => !isOpen)?.id
      const openItemIds = items.filter(({ isOpen }) => isOpen).map(({ id }) => id)
      if (itemId !== undefined) write({ sessionId, itemId, openItemIds })
    },
    forget: () => write(undefined),
  }
}
