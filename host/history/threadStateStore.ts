import type {
  BackgroundTask,
  ContextUsage,
  FollowUp,
  FollowUpQueue,
} from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { NewPlace } from '../threads/placeOfThread.ts'
import type { UndeliveredMessage } from '../threads/launchInput.ts'
import type { Store } from '../store/openStore.ts'

/** The state of a conversation, apart from its messages and other timeline items. */
export type ThreadState = {
  openTurnStartedAt?: string
  /**
   * The host's newest event when the latest message was added. Shows whether a client had seen that message
   * when it sent a command.
   */
  writtenAt?: { epoch: string; seq: number }
  contextUsage?: ContextUsage
  backgroundTasks?: BackgroundTask[]
  /** Whether a sub-agent still worked when the turn of the thread's main agent had ended. */
  hasBackgroundAgents?: true
  followUps?: FollowUpQueue
  pendingSteer?: FollowUp
  /** Messages that no agent has received. Existing databases contain this property, so don't rename it. */
  unheard?: UndeliveredMessage[]
  /**
   * Background texts, such as memories, that the agent hasn't received yet, because they aren't sent together
   * with a command.
   */
  withheld?: string[]
  /**
   * Attached files that an agent in a terminal was told to read. No message in the history names them, so
   * without this list they would be deleted as unused.
   */
  typedFiles?: string[]
  /**
   * In a side chat: the last complete item of the parent conversation that this session of the agent has
   * received, and the earlier ones that weren't complete yet.
   */
  toldOfParent?: { sessionId: string; itemId: string; openItemIds?: string[] }
  /** The worktree that still has to be created or set up before an agent can work. */
  newPlace?: NewPlace
}

export type ThreadStateStore = {
  read(threadId: string): ThreadState
  /** An undefined value removes the property. */
  write(threadId: string, patch: { [Key in keyof ThreadState]: ThreadState[Key] | undefined }): void
  /**
   * Returns a number that changes with the conversation, so that a client can check whether its copy is
   * stale.
   */
  revision(threadId: string): number
  touch(threadId: string): void
  remove(threadId: string): void
  /** Returns the threads whose agent was working when the host stopped. */
  withOpenTurn(): string[]
  /** Returns the threads whose agents have left work running in the background. It may have ended since. */
  withBackgroundWork(): string[]
  /** Returns the threads with a message that waits to be sent. */
  withWaitingInput(): string[]
  /** Returns the threads with a message that no agent has received. */
  withUndelivered(): string[]
}

/**
 * A random number. After a backup was restored, a counter would reach the same numbers again, and clients
 * would take stale copies for current ones.
 */
const NEW_REVISION = `random() & ${Number.MAX_SAFE_INTEGER}`

export function createThreadStateStore(store: Store): ThreadStateStore {
  const get = store.prepare('SELECT revision, record FROM thread_states WHERE thread_id = ?')
  const put = store.prepare(`
    INSERT INTO thread_states (thread_id, record, revision) VALUES (?, ?, ${NEW_REVISION})
    ON CONFLICT (thread_id) DO UPDATE SET record = excluded.record, revision = excluded.revision`)
  const touch = store.prepare(`
    INSERT INTO thread_states (thread_id, revision) VALUES (?, ${NEW_REVISION})
    ON CONFLICT (thread_id) DO UPDATE SET revision = excluded.revision`)
  const drop = store.prepare('DELETE FROM thread_states WHERE thread_id = ?')
  const open = store.prepare(
    "SELECT thread_id AS id FROM thread_states WHERE record ->> 'openTurnStartedAt' IS NOT NULL",
  )
  const background = store.prepare(`
    SELECT thread_id AS id FROM thread_states
    WHERE record ->> 'backgroundTasks' IS NOT NULL OR record ->> 'hasBackgroundAgents' IS NOT NULL`)
  const waiting = store.prepare(`
    SELECT thread_id AS id FROM thread_states
    WHERE record ->> 'followUps' IS NOT NULL OR record ->> 'pendingSteer' IS NOT NULL`)
  const undelivered = store.prepare(
    "SELECT thread_id AS id FROM thread_states WHERE record ->> 'unheard' IS NOT NULL",
  )
  const read = (threadId: string) =>
    JSON.parse(get.get<{ record: string }>(threadId)?.record ?? '{}') as ThreadState
  return {
    read,
    write: (threadId, patch) => void put.run(threadId, JSON.stringify({ ...read(threadId), ...patch })),
    revision: (threadId) => get.get<{ revision: number }>(threadId)?.revision ?? 0,
    touch: (threadId) => void touch.run(threadId),
    remove: (threadId) => void drop.run(threadId),
    withWaitingInput: () => waiting.all<{ id: string }>().map(({ id }) => id),
    withUndelivered: () => undelivered.all<{ id: string }>().map(({ id }) => id),
    withOpenTurn: () => open.all<{ id: string }>().map(({ id }) => id),
    withBackgroundWork: () => background.all<{ id: string }>().map(({ id }) => id),
  }
}
