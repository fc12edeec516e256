import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { setThreadGroupsOnHost } from '../../remote/catalog/intents.ts'
import { useAppStore } from '../../state/app/store.ts'
import { archiveThreadsCommand } from '../../threads/actions/removal/removeThreadsCommand.ts'

type Group = { groupId: string; groupName: string }

const membersOf = (groupId: string) => useAppStore.getState().threads.filter((one) => one.groupId === groupId)

/** Sets the group of these threads, immediately in this window and then on their hosts. */
function assign(members: readonly Thread[], group?: Group): void {
  const ids = new Set(members.map(({ id }) => id))
  useAppStore.setState(({ threads }) => ({
    threads: threads.map((thread) => {
      const { groupId: _id, groupName: _name, ...ungrouped } = thread
      return ids.has(thread.id) ? ({ ...ungrouped, ...group } as Thread) : thread
    }),
  }))
  setThreadGroupsOnHost(members.map(({ id }) => ({ threadId: id, ...group })))
}

export const renameThreadGroup = (groupId: string, groupName: string) =>
  assign(membersOf(groupId), { groupId, groupName })

export function dissolveThreadGroup(groupId: string): void {
  assign(membersOf(groupId))
  leaveGroupView(groupId)
}

/** Dissolves a group and archives its threads. If an agent in it is still working, asks the user first. */
export const archiveThreadGroup = ({ groupId, threads }: { groupId: string; threads: readonly Thread[] }) =>
  archiveThreadsCommand(threads, () => dissolveThreadGroup(groupId))

/** Removes a thread from its group. If only one other thread is left, the group is dissolved. */
export function ungroupThread(thread: Thread): void {
  if (!thread.groupId) return
  const members = membersOf(thread.groupId)
  assign(members.length > 2 ? [thread] : members)
  leaveGroupView(thread.groupId)
}

function leaveGroupView(groupId: string): void {
  const { view } = useAppStore.getState()
  if (view.kind === 'thread' && view.activeGroupId === groupId)
    useAppStore.setState({ view: { kind: 'thread', panes: view.panes.slice(0, 1) } })
}

/**
 * Groups the threads on screen, unless they belong to several projects, or one of them belongs to an
 * experiment, which is a group already.
 */
export function groupOpenThreads(groupName: string): void {
  const { view, threads } = useAppStore.getState()
  if (view.kind !== 'thread') return
  const shown = threads.filter(({ id }) => view.panes.includes(id))
  const isOfOneProject = new Set(shown.map(({ projectId }) => projectId)).size === 1
  if (!isOfOneProject || shown.some(({ groupId }) => getExperimentById(groupId))) return
  const groupId = crypto.randomUUID()
  assign(shown, { groupId, groupName })
  useAppStore.setState({ view: { ...view, activeGroupId: groupId } })
}
