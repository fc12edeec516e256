import type { ClientContext } from '../../renderer/contracts/records/threads/threadInput.ts'
import type { ThreadState, ThreadStateStore } from '../history/threadStateStore.ts'
import { writeIfRoom } from '../store/diskFailure.ts'

type Snapshot = NonNullable<ClientContext['conversationSnapshot']>

const NEWS =
  'New in the parent conversation since the last snapshot that you have. Everything before it still holds.'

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
      const known = told?.sessionId === sessionId && snapshot.ends?.find(({ id }) => id === told.itemId)
      if (!known) return snapshot
      const news = snapshot.text.slice(known.end).trim()
      return news ? { text: `${NEWS}\n\n${news}` } : undefined
    },
    noteTold(sessionId, { ends }) {
      const itemId = ends?.at(-1)?.id
      if (itemId !== undefined) write({ sessionId, itemId })
    },
    forget: () => write(undefined),
  }
}
