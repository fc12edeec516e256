/*
 * Connects the thread candidates to the app's stores. It reads threads, projects, the project's
 * group and the state of remote servers, and computes the sorted mentions again only when one of
 * these or the target changes.
 */
import { useShallow } from 'zustand/react/shallow'
import { useTextMemo } from '../../../frame/text/memo.ts'
import { useProjectGroup } from '../../../projects/groups/useProjectGroups.ts'
import { findRemoteServer } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { projectsById } from '../../../state/selectors/records.ts'
import type { ThreadMention } from './buildMentionResults.ts'
import { selectMentionableThreads, threadMentionCandidates } from './threadCandidates.ts'

export type ThreadMentionTarget = {
  kind: 'project' | 'home'
  projectId?: string
  currentWorktreePath?: string
}

const NONE: readonly never[] = []

/** Returns the threads that can be mentioned in a composer. */
export function useThreadMentionCandidates(
  { kind, projectId, currentWorktreePath }: ThreadMentionTarget,
  excludedThreadId?: string,
  isEnabled = true,
): readonly ThreadMention[] {
  // While disabled, the selector returns a constant, so changes of threads cause no render here.
  const threads = useAppStore((state) => (isEnabled ? selectMentionableThreads(state.threads) : NONE))
  const projects = useAppStore((state) => state.projects)
  const group = useProjectGroup(kind === 'project' ? projectId : undefined)
  const servers = remoteServers((state) => state.servers)
  // The filter creates a new array on each call. `useShallow` keeps the former one until the
  // online servers really change.
  const online = remoteServers(
    useShallow(({ runtime }) => Object.keys(runtime).filter((key) => runtime[key]?.status === 'online')),
  )

  return useTextMemo(() => {
    if (threads.length === 0) return NONE
    // Show the names of machines only if there are several machines.
    const hasSeveralMachines = new Set(projects.map(({ remoteServerId }) => remoteServerId)).size > 1
    // The excluded thread is removed here and not in the selector, whose cache is shared by all
    // composers. Without a group, the project's own id is the only one that counts as own.
    return threadMentionCandidates(
      threads.filter(({ id }) => id !== excludedThreadId),
      {
        projects: projectsById(projects),
        ownProjectIds: new Set(group?.members.map(({ id }) => id) ?? (projectId ? [projectId] : [])),
        worktreePath: currentWorktreePath,
        // Local projects have no server id, which counts as one machine, so a local project and
        // one on a server are enough to show names. An unknown server is shown by its id.
        hostLabel: (hostId) =>
          hasSeveralMachines ? (findRemoteServer({ servers }, hostId)?.label ?? hostId) : undefined,
        isReachable: (hostId) => online.includes(hostId),
      },
    )
  }, [threads, projects, group, servers, online, projectId, currentWorktreePath, excludedThreadId])
}
