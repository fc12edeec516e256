import { threadIconTone } from '../../agents/icon/threadIconTone.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { FLAT_THREAD_SORT_GROUP, PROJECT_ENTRIES_SORT_GROUP } from '../../shell/drag/dragData.ts'
import { threadWorktreeKey } from '../../state/git/prKeys.ts'
import type { ThreadSortMode } from '../../state/panels/panelState.ts'

/* Converts threads to the rows of a list. */

/** Used instead of a project id for the list with the threads of all projects. */
export const FLAT_LIST_ID = 'flat-list'

export type SidebarWorktreeGroup = {
  /** Identifies the worktree and its machine, because a list may contain threads from several machines. */
  key: string
  worktreePath: string
  worktreeBranch: string
  threads: Thread[]
}
export type SidebarThreadGroup = { groupId: string; groupName: string; threads: Thread[] }

export type SidebarGroupingEntry =
  | { kind: 'thread'; thread: Thread }
  | { kind: 'worktree-group'; group: SidebarWorktreeGroup }
  | { kind: 'thread-group'; group: SidebarThreadGroup }

export type ThreadEntry = {
  kind: 'thread'
  key: string
  thread: Thread
  threadIndex: number
  /** The sortable list that the row belongs to. */
  group: string
  /** False if the header of the row's group already has the buttons for the worktree. */
  showWorktreeBadge: boolean
  sortDisabled: boolean
  inGroup?: boolean
}
export type DoneLabelEntry = {
  kind: 'section-label'
  key: string
  collapseKey: string
  collapsed: boolean
  doneCount: number
  /**
   * The threads that the section's button removes. Excludes those of experiments, which can only be removed
   * together.
   */
  doneThreads: Thread[]
}
export type SidebarListEntry =
  | ThreadEntry
  | DoneLabelEntry
  | {
      kind: 'worktree-group'
      key: string
      group: SidebarWorktreeGroup
      entryIndex: number
      sortableGroup: string
    }
  | { kind: 'thread-group'; key: string; group: SidebarThreadGroup }
  | { kind: 'see-more'; key: string; hiddenCount: number; section?: 'done' }

export type SidebarListInput = {
  projectId: string
  /** The threads are in the user's manual order, as in the store. */
  projectThreads: readonly Thread[]
  sortMode: ThreadSortMode
  collapsedWorktrees: Readonly<Record<string, boolean>>
  visibleLimit: number
  /** The limit for rows of done threads. If it is missing, `visibleLimit` applies to all rows together. */
  doneVisibleLimit?: number
  openThreadIds?: ReadonlySet<string>
  liveBackgroundThreadIds?: ReadonlySet<string>
  experimentCandidateOrder?: ReadonlyMap<string, number>
}

export const threadGroupKey = (groupId: string) => `group:${groupId}`

export const threadsOf = (entry: SidebarGroupingEntry) =>
  entry.kind === 'thread' ? [entry.thread] : entry.group.threads

export const lastUpdateOf = (threads: readonly Thread[]) =>
  threads.reduce((latest, { updatedAt }) => (updatedAt > latest ? updatedAt : latest), '')

const newestFirst = <Item>(items: readonly Item[], timeOf: (item: Item) => string) =>
  items.toSorted((one, other) => Number(timeOf(one) < timeOf(other)) - Number(timeOf(one) > timeOf(other)))

const starredFirst = (entries: readonly SidebarGroupingEntry[]) => {
  const rank = (entry: SidebarGroupingEntry) =>
    Number(!threadsOf(entry).some(({ starred, done }) => starred && !done))
  return entries.toSorted((one, other) => rank(one) - rank(other))
}

/**
 * Groups threads that share a worktree or that the user has grouped. A single thread doesn't become a group.
 * A group takes the place of its first thread in the list.
 */
export function groupThreadsForSidebar(threads: readonly Thread[]): SidebarGroupingEntry[] {
  const byWorktree = collect(threads, threadWorktreeKey)
  const byGroup = collect(threads, (thread) =>
    byWorktree.has(threadWorktreeKey(thread) ?? '') ? undefined : thread.groupId,
  )
  return threads.flatMap((thread): SidebarGroupingEntry[] => {
    const { worktreePath = '', groupId = '', groupName = thread.title } = thread
    const key = threadWorktreeKey(thread) ?? ''
    const members = byWorktree.get(key) ?? byGroup.get(groupId)
    if (!members) return [{ kind: 'thread', thread }]
    if (members[0] !== thread) return []
    // Some threads have no branch stored, such as a question about a pull request. Use the branch of another
    // thread in the same worktree, or else the path.
    const worktreeBranch = members.find((member) => member.worktreeBranch)?.worktreeBranch ?? worktreePath
    return byWorktree.has(key)
      ? [{ kind: 'worktree-group', group: { key, worktreePath, worktreeBranch, threads: members } }]
      : [{ kind: 'thread-group', group: { groupId, groupName, threads: members } }]
  })
}

function collect(threads: readonly Thread[], keyOf: (thread: Thread) => string | undefined) {
  const lists = new Map<string, Thread[]>()
  for (const thread of threads) {
    const key = keyOf(thread)
    if (key && !lists.get(key)?.push(thread)) lists.set(key, [thread])
  }
  return new Map([...lists].filter(([, members]) => members.length > 1))
}

export function buildSidebarThreadEntries(input: SidebarListInput): SidebarListEntry[] {
  const { projectId, visibleLimit, doneVisibleLimit, openThreadIds, liveBackgroundThreadIds } = input
  const isDone = (entry: SidebarGroupingEntry) => threadsOf(entry).every(({ done }) => done)
  const isOpen = (entry: SidebarGroupingEntry) => threadsOf(entry).some(({ id }) => openThreadIds?.has(id))
  // Always show entries with a thread that is open, works in the background or waits for the user. Otherwise,
  // they could be hidden below newer threads.
  const isProtected = (entry: SidebarGroupingEntry) =>
    isOpen(entry) ||
    threadsOf(entry).some((thread) => liveBackgroundThreadIds?.has(thread.id) || asksUser(thread))

  const all = orderEntries(input)
  const live = starredFirst(all.filter((entry) => !isDone(entry)))
  const done = newestFirst(all.filter(isDone), (entry) => lastUpdateOf(threadsOf(entry)))
  const collapseKey = `done:${projectId}`
  const collapsed = input.collapsedWorktrees[collapseKey] ?? false
  const offered = collapsed ? done.filter(isOpen) : done

  const isShared = doneVisibleLimit === undefined && !collapsed
  const first = selectVisibleEntries(isShared ? [...live, ...offered] : live, visibleLimit, isProtected)
  const second = isShared ? first : selectVisibleEntries(offered, doneVisibleLimit ?? Infinity, isProtected)
  const rowsOf = makeRowWriter(input)
  const more = ({ hiddenCount }: typeof first, section?: 'done'): SidebarListEntry[] =>
    hiddenCount > 0
      ? [{ kind: 'see-more', key: section ? 'done-see-more' : 'see-more', hiddenCount, section }]
      : []
  const allDone = done.flatMap(threadsOf)
  const doneThreads = allDone.filter(({ id }) => !input.experimentCandidateOrder?.has(id))
  const label = { kind: 'section-label', key: 'done-label', collapseKey, collapsed, doneThreads } as const
  return [
    ...live.filter((entry) => first.visible.has(entry)).flatMap(rowsOf),
    ...(isShared ? [] : more(first)),
    ...(done.length > 0 ? [{ ...label, doneCount: allDone.length }] : []),
    ...offered.filter((entry) => second.visible.has(entry)).flatMap(rowsOf),
    ...(isShared ? more(first) : more(second, 'done')),
  ]
}

/** Whether the thread waits for the user. A limit or a collapsed group must not hide that. */
export const asksUser = (thread: Thread) => threadIconTone(thread) === 'attention'

/** Entries for which `isProtected` returns true are visible even beyond the limit. */
export function selectVisibleEntries<Entry>(
  entries: readonly Entry[],
  limit: number,
  isProtected: (entry: Entry) => boolean,
): { visible: ReadonlySet<Entry>; hiddenCount: number } {
  const visible = new Set(entries.filter((entry, index) => index < limit || isProtected(entry)))
  return { visible, hiddenCount: entries.length - visible.size }
}

function orderEntries({ projectThreads, sortMode, experimentCandidateOrder: order }: SidebarListInput) {
  const place = ({ id }: Thread) => order?.get(id) ?? Number.MAX_SAFE_INTEGER
  const byPlace = (one: Thread, other: Thread) => place(one) - place(other)
  if (sortMode === 'manual') {
    const experiments = collect(projectThreads, ({ id, groupId }) => (order?.has(id) ? groupId : undefined))
    return projectThreads
      .flatMap((thread) => {
        const candidates = order?.has(thread.id) ? experiments.get(thread.groupId ?? '') : undefined
        if (!candidates) return [thread]
        return candidates[0] === thread ? candidates.toSorted(byPlace) : []
      })
      .map((thread): SidebarGroupingEntry => ({ kind: 'thread', thread }))
  }
  const field = sortMode === 'created' ? 'createdAt' : 'updatedAt'
  const entries = groupThreadsForSidebar(newestFirst(projectThreads, (thread) => thread[field]))
  for (const entry of entries) if (entry.kind === 'thread-group') entry.group.threads.sort(byPlace)
  return entries
}

/**
 * Returns a function that creates the rows for a thread or a group. It counts its calls, because sorting by
 * drag and drop needs each row's position.
 */
function makeRowWriter({ projectId, sortMode, collapsedWorktrees }: SidebarListInput) {
  const listGroup =
    projectId === FLAT_LIST_ID ? FLAT_THREAD_SORT_GROUP : PROJECT_ENTRIES_SORT_GROUP + projectId
  let count = 0
  return (entry: SidebarGroupingEntry): SidebarListEntry[] => {
    const index = count++
    if (entry.kind === 'thread')
      return [singleThreadEntry(entry.thread, index, listGroup, sortMode !== 'manual' || entry.thread.done)]
    const isWorktree = entry.kind === 'worktree-group'
    const key = isWorktree ? `wt:${entry.group.key}` : threadGroupKey(entry.group.groupId)
    const header = isWorktree
      ? { ...entry, key, entryIndex: index, sortableGroup: listGroup }
      : { ...entry, key }
    if (collapsedWorktrees[isWorktree ? entry.group.key : key]) return [header]
    const members = entry.group.threads.map((thread, place) => ({
      ...singleThreadEntry(thread, place, key, !isWorktree),
      key: `${key}:thread:${thread.id}`,
      showWorktreeBadge: !isWorktree,
      inGroup: true,
    }))
    return [header, ...members]
  }
}

export function singleThreadEntry(
  thread: Thread,
  threadIndex: number,
  group: string,
  sortDisabled: boolean,
): ThreadEntry {
  return {
    kind: 'thread',
    key: `thread:${thread.id}`,
    thread,
    threadIndex,
    group,
    sortDisabled,
    showWorktreeBadge: true,
  }
}

/** Returns the threads in the order of the sidebar's list, including those in collapsed groups. */
export function sortForSidebar(projectThreads: readonly Thread[], sortMode: ThreadSortMode): Thread[] {
  const input = {
    projectId: FLAT_LIST_ID,
    projectThreads,
    sortMode,
    collapsedWorktrees: {},
    visibleLimit: Infinity,
  }
  return buildSidebarThreadEntries(input).flatMap((entry) => (entry.kind === 'thread' ? entry.thread : []))
}
