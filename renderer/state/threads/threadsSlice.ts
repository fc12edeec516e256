/*
 * Keeps the list of threads and the records stored by thread id, with the actions that create,
 * change, hide, order and remove threads. The slice joins the row actions defined here with three
 * imported groups of actions, and all of them share one state through the same `set`, `get` and
 * `env`. A typical row action looks the thread up, stops if nothing would change, and otherwise
 * puts a changed copy in its place, so a thread object is never modified. Other parts of the app
 * hear of some changes through notices: creation sends them after the state is written, deletion
 * before.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { dropKey, dropKeys, setKey, withFields } from '../app/recordKeys.ts'
import type { Slice } from '../app/slice.ts'
import type { Placement } from '../projects/reorderIds.ts'
import { buildThread, insertNewThread, type NewThread } from './createThread.ts'
import { createPendingLaunchActions, type PendingLaunchActions } from './pendingLaunches.ts'
import type { PendingThreads } from './pendingThread.ts'
import { hideThreads, removeThread } from './removeThread.ts'
import {
  reorderThreadBlockWithinProject,
  reorderThreadsAcrossProjectsList,
  reorderThreadsWithinProject,
} from './reorderThreads.ts'
import { type ProviderSwitch, switchProvider } from './switchProvider.ts'
import { createThreadConfigActions, type ThreadConfigActions } from './threadConfigActions.ts'
import { createThreadRuntimeActions, type ThreadRuntimeActions } from './threadRuntimeActions.ts'

/**
 * The records start empty and are keyed by thread id, so a lookup for a thread without an entry
 * gives undefined and needs a fallback.
 */
export type ThreadsState = {
  /** In the user's own order, new threads first. */
  threads: Thread[]
  /** Threads whose worktree is still being created. */
  provisioningWorktreeThreadIds: Record<string, true>
  /**
   * Deleting or purging a thread drops its entry, and deleting does so even if the thread is no
   * longer in the list.
   */
  pendingByThreadId: PendingThreads
  /**
   * Counts the host's reports on whether each thread's last turn was interrupted. Sending a message clears
   * the thread's "interrupted" mark. If sending fails, the mark is restored, unless this count shows that the
   * host has sent a newer report.
   */
  interruptedTurnStatementsByThreadId: Record<string, number>
  /** The configuration that the host last reported, or that this client last launched with. */
  lastRuntimeConfigByThreadId: Record<string, ThreadConfig>
  /** The configuration that the live session was launched with, as reported by the host. */
  runtimeLaunchConfigByThreadId: Record<string, ThreadConfig>
  threadMentionToolsAvailableByThreadId: Record<string, boolean>
  /** When the user last viewed each thread, in milliseconds since the epoch. */
  lastViewedAtByThreadId: Record<string, number>
  mcpLaunchCustomServerNamesByThreadId: Record<string, string[]>
}

/**
 * Actions on a single thread leave the list as it is when the id is unknown, so callers need not
 * check first.
 */
export type ThreadRowActions = {
  /**
   * Returns the thread after it was put into the state, so its id can be used at once.
   */
  createThread: (options: NewThread) => Thread
  applyProviderSwitch: (threadId: string, target: ProviderSwitch) => void
  /** `keepsDraft`: keep its unsent text in this browser, in case the thread comes back. */
  deleteThread: (threadId: string, options?: { keepsDraft?: boolean }) => void
  /**
   * Does not count as activity: `updatedAt` stays the same.
   */
  renameThread: (threadId: string, title: string) => void
  /**
   * Counts as activity. Passing undefined takes the thread out of its workspace.
   */
  setThreadWorkspace: (threadId: string, workspaceId: string | undefined) => void
  /** Changes the worktree in which the thread works. Keeps the stored branch unless another one is given. */
  setThreadWorktree: (
    threadId: string,
    worktreePath: string | undefined,
    branch?: string,
    options?: { preserveProvisioning?: boolean },
  ) => void
  finishWorktreeProvisioning: (threadId: string) => void
  archiveThread: (threadId: string) => void
  unarchiveThread: (threadId: string) => void
  /**
   * Also removes the star and takes the thread off the screen. Undoing it with `unmarkThreadDone`
   * restores neither.
   */
  markThreadDone: (threadId: string) => void
  unmarkThreadDone: (threadId: string) => void
  /**
   * A starred thread is skipped by `archiveOldDoneThreads`, even if it is done.
   */
  starThread: (threadId: string) => void
  unstarThread: (threadId: string) => void
  /**
   * Skips the threads of paired hosts, as `archiveOldDoneThreads` does, because the next list from such a
   * host would bring them back.
   */
  purgeStaleArchivedThreads: (days: number) => void
  /**
   * Zero or a negative number of days does nothing.
   */
  archiveOldDoneThreads: (days: number) => void
  /** Moves the time of the last activity forward, never back. */
  touchThread: (threadId: string, at?: string) => void
  markThreadViewed: (threadId: string) => void
  markThreadsViewed: (threadIds: readonly string[]) => void
  /**
   * Replaces the stored names as a whole instead of adding to them.
   */
  setThreadMcpLaunchCustomServerNames: (threadId: string, names: string[]) => void
  reorderThreads: (movedId: string, targetId: string, placement: Placement) => void
  reorderThreadsAcrossProjects: (movedId: string, targetId: string, placement: Placement) => void
  reorderThreadBlock: (threadIds: readonly string[], targetId: string, placement: Placement) => void
}

export type ThreadsSlice = ThreadsState &
  ThreadRowActions &
  ThreadConfigActions &
  ThreadRuntimeActions &
  PendingLaunchActions

/**
 * The groups are spread one after another, so an action name used in two of them would silently
 * take the later one. `createThreadRowActions` is a constant defined further down, which works
 * because it is read only when this function is called.
 */
export const createThreadsSlice: Slice<ThreadsSlice> = (set, get, env) => ({
  threads: [],
  provisioningWorktreeThreadIds: {},
  pendingByThreadId: {},
  interruptedTurnStatementsByThreadId: {},
  lastRuntimeConfigByThreadId: {},
  runtimeLaunchConfigByThreadId: {},
  threadMentionToolsAvailableByThreadId: {},
  lastViewedAtByThreadId: {},
  mcpLaunchCustomServerNamesByThreadId: {},
  ...createThreadRowActions(set, get, env),
  ...createThreadConfigActions(set, get, env),
  ...createThreadRuntimeActions(set, get, env),
  ...createPendingLaunchActions(set, get, env),
})

const DAY_MS = 86_400_000

const createThreadRowActions: Slice<ThreadRowActions> = (set, get, env) => {
  // Takes the time from `env`, so tests can fix it. The strings share one format in UTC, which
  // lets `touchThread` compare them as text.
  const isoNow = () => new Date(env.now()).toISOString()
  const findThread = (threadId: string) => get().threads.find(({ id }) => id === threadId)

  // Keeps the thread's place in the list. The copy passed in should be built from the thread just
  // found, because it overwrites the whole row.
  function replaceThread(thread: Thread) {
    set(({ threads }) => ({ threads: threads.map((held) => (held.id === thread.id ? thread : held)) }))
  }

  return {
    createThread: (options) => {
      const { worktreeProvisioning, suppressHostCreateIntent } = options
      // An empty `threadId` also gets a new id, because of `||`.
      const thread = buildThread(options, options.threadId || env.newId(), isoNow())
      // Comes before the notices, so that their listeners already find the thread in the state.
      set((state) => insertNewThread(state, thread, options))
      env.notices.threadWorkspaceSet.send(thread, thread.workspaceId)
      // The two flags are passed on when they are false and left out only when undefined, so a
      // listener can tell "no" from "not given".
      env.notices.threadCreated.send({
        id: thread.id,
        ...(thread.remoteServerId && { remoteServerId: thread.remoteServerId }),
        ...(worktreeProvisioning !== undefined && { worktreeProvisioning }),
        ...(suppressHostCreateIntent !== undefined && { suppressHostCreateIntent }),
      })
      return thread
    },

    applyProviderSwitch: (threadId, target) => {
      const thread = findThread(threadId)
      if (!thread) return
      const { runtimeItemsByIdByThread, runtimeStructuralVersionByThread: versions } = get()
      const items = runtimeItemsByIdByThread[threadId]
      // If there are no items, or settling returns nothing, the item records are left alone.
      const settled = items && env.settleStaleSubAgents(threadId, items, { force: true })
      // Everything goes into one `set`, so no subscriber sees the new agent next to unsettled
      // items. The version of the changed items goes up by one, and a thread without a version
      // counts as 0 and gets 1.
      set((state) => ({
        ...switchProvider(state, thread, target, isoNow()),
        ...(settled && {
          runtimeItemsByIdByThread: { ...runtimeItemsByIdByThread, [threadId]: settled },
          runtimeStructuralVersionByThread: { ...versions, [threadId]: (versions[threadId] ?? 0) + 1 },
        }),
      }))
    },

    deleteThread: (threadId, { keepsDraft = false } = {}) => {
      if (!keepsDraft) env.composerDrafts()?.remove('thread', threadId, true)
      // Both notices go out while the thread is still in the state, so listeners can look it up.
      env.notices.threadForgotten.send(threadId)
      env.notices.threadPutAway.send(threadId)
      if (findThread(threadId)) {
        env.setFollowUpQueue(threadId, null)
        set((state) => removeThread(state, threadId))
      } else {
        // An id can have a prompt anchor or pending input without a thread in the list, so these
        // two are cleared even then.
        set((state) => ({
          chatPromptAnchorIds: dropKey(state.chatPromptAnchorIds, threadId),
          pendingByThreadId: dropKey(state.pendingByThreadId, threadId),
        }))
      }
    },

    renameThread: (threadId, title) => {
      const thread = findThread(threadId)
      if (thread && thread.title !== title) replaceThread({ ...thread, title })
    },
    setThreadWorkspace: (threadId, workspaceId) => {
      const thread = findThread(threadId)
      if (!thread || thread.workspaceId === workspaceId) return
      const moved = withFields(thread, { workspaceId, updatedAt: isoNow() })
      replaceThread(moved)
      // Sends the changed copy, since `thread` still names the old workspace.
      env.notices.threadWorkspaceSet.send(moved, workspaceId)
    },
    setThreadWorktree: (threadId, worktreePath, branch, { preserveProvisioning = false } = {}) => {
      const updatedAt = isoNow()
      // An empty `branch` keeps the stored one, just like a missing one. For an unknown thread the
      // list stays the same array, but its provisioning mark is still cleared unless
      // `preserveProvisioning` is set.
      set(({ threads, provisioningWorktreeThreadIds: provisioning }) => ({
        threads: threads.some(({ id }) => id === threadId)
          ? threads.map((thread) =>
              thread.id === threadId
                ? withFields(thread, {
                    worktreePath,
                    worktreeBranch: branch || thread.worktreeBranch,
                    updatedAt,
                  })
                : thread,
            )
          : threads,
        provisioningWorktreeThreadIds: preserveProvisioning ? provisioning : dropKey(provisioning, threadId),
      }))
    },
    finishWorktreeProvisioning: (threadId) => {
      set((state) => ({
        provisioningWorktreeThreadIds: dropKey(state.provisioningWorktreeThreadIds, threadId),
      }))
    },

    archiveThread: (threadId) => {
      const thread = findThread(threadId)
      if (!thread || thread.archived) return
      const now = isoNow()
      const archived: Thread = { ...thread, archived: true, archivedAt: now, updatedAt: now }
      // Marking the thread and hiding its pane happen in one `set`, so an archived thread is not
      // left on screen in between. Comparing by identity works because nothing is written between
      // the lookup and this step.
      set((state) => ({
        threads: state.threads.map((held) => (held === thread ? archived : held)),
        ...hideThreads(state, [threadId]),
      }))
      env.notices.threadPutAway.send(threadId)
    },
    unarchiveThread: (threadId) => {
      const thread = findThread(threadId)
      if (!thread?.archived) return
      replaceThread(withFields(thread, { archived: false, archivedAt: undefined, updatedAt: isoNow() }))
    },
    markThreadDone: (threadId) => {
      const thread = findThread(threadId)
      if (!thread || thread.done) return
      // Leaves `updatedAt` alone, unlike archiving by hand, so the time of the last activity
      // survives.
      const done: Thread = { ...thread, done: true, doneAt: isoNow(), starred: false }
      set((state) => ({
        threads: state.threads.map((held) => (held === thread ? done : held)),
        ...hideThreads(state, [threadId]),
      }))
    },
    unmarkThreadDone: (threadId) => {
      const thread = findThread(threadId)
      if (thread?.done) replaceThread(withFields(thread, { done: false, doneAt: undefined }))
    },
    starThread: (threadId) => {
      const thread = findThread(threadId)
      if (thread && !thread.starred) replaceThread({ ...thread, starred: true })
    },
    unstarThread: (threadId) => {
      const thread = findThread(threadId)
      if (thread?.starred) replaceThread({ ...thread, starred: false })
    },

    purgeStaleArchivedThreads: (days) => {
      const cutOff = env.now() - days * DAY_MS
      // With 30 days, a thread archived 31 days ago is stale, one archived 29 days ago is not, and
      // exactly 30 days counts as stale. The negated comparison also makes a date that cannot be
      // parsed count as stale, because comparing NaN gives false.
      const isStale = (thread: Thread) =>
        thread.archived &&
        !thread.remoteServerId &&
        !(Date.parse(thread.archivedAt ?? thread.updatedAt) > cutOff)
      const stale = get().threads.filter(isStale)
      if (stale.length === 0) return
      const staleIds = stale.map(({ id }) => id)
      for (const id of staleIds) env.notices.threadForgotten.send(id)
      // Filters the list that `set` passes in, not the one read above, because listeners to the
      // notices may have changed it meanwhile.
      set(({ threads, chatPromptAnchorIds, pendingByThreadId: pending }) => {
        const kept = threads.filter((thread) => !isStale(thread))
        const keptIds = new Set(kept.map(({ id }) => id))
        // Keeps anchors only for threads still in the list, so leftovers of threads that vanished
        // in another way go too.
        const anchors = Object.entries(chatPromptAnchorIds).filter(([id]) => keptIds.has(id))
        return {
          threads: kept,
          chatPromptAnchorIds: Object.fromEntries(anchors),
          pendingByThreadId: dropKeys(pending, staleIds),
        }
      })
    },
    archiveOldDoneThreads: (days) => {
      if (days <= 0) return
      const now = env.now()
      // Exactly `days` days is enough to be due. Here a date that cannot be parsed makes the
      // thread never due, the opposite of purging.
      const isDue = (thread: Thread) =>
        thread.done &&
        !thread.archived &&
        !thread.starred &&
        !thread.remoteServerId &&
        Date.parse(thread.doneAt ?? thread.updatedAt) <= now - days * DAY_MS
      // Returning an empty array drops a thread, so this filters and maps in one pass.
      const dueIds = get().threads.flatMap((thread) => (isDue(thread) ? thread.id : []))
      if (dueIds.length === 0) return
      const archivedAt = new Date(now).toISOString()
      // Does not set `updatedAt`, because automatic archiving is not activity by the user.
      set((state) => ({
        threads: state.threads.map((thread) =>
          isDue(thread) ? { ...thread, archived: true, archivedAt } : thread,
        ),
        view: hideThreads(state, dueIds).view,
      }))
    },

    touchThread: (threadId, at = isoNow()) => {
      const thread = findThread(threadId)
      // An equal or older time changes nothing, so a late report cannot turn the time back.
      if (thread && at > thread.updatedAt) replaceThread({ ...thread, updatedAt: at })
    },
    markThreadViewed: (threadId) => get().markThreadsViewed([threadId]),
    markThreadsViewed: (threadIds) => {
      const now = env.now()
      // All the threads get the same time in a single write, so subscribers are notified once
      // however many ids are given.
      set((state) => {
        let viewedAt = state.lastViewedAtByThreadId
        for (const id of threadIds) viewedAt = setKey(viewedAt, id, now)
        return { lastViewedAtByThreadId: viewedAt }
      })
    },
    setThreadMcpLaunchCustomServerNames: (threadId, names) => {
      set((state) => ({
        mcpLaunchCustomServerNamesByThreadId: setKey(
          state.mcpLaunchCustomServerNamesByThreadId,
          threadId,
          names,
        ),
      }))
    },

    reorderThreads: (movedId, targetId, placement) => {
      set(({ threads }) => ({ threads: reorderThreadsWithinProject(threads, movedId, targetId, placement) }))
    },
    reorderThreadsAcrossProjects: (movedId, targetId, placement) => {
      set(({ threads }) => ({
        threads: reorderThreadsAcrossProjectsList(threads, movedId, targetId, placement),
      }))
    },
    // Threads in the block from another project than the target stay in place, and a target inside
    // the block leaves the order unchanged.
    reorderThreadBlock: (threadIds, targetId, placement) => {
      set(({ threads }) => ({
        threads: reorderThreadBlockWithinProject(threads, threadIds, targetId, placement),
      }))
    },
  }
}
