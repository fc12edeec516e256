/*
 * Prepares threads for "@" in two steps. The first reduces the store's threads to the fields that
 * mentions need and keeps the array stable across unrelated changes. The second combines them with
 * projects and machines, which depend on the composer, and sorts them. The order matters later,
 * because an empty query takes threads from the top.
 */
import { shallow } from 'zustand/shallow'
import { isHomeProjectId, type Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { t } from '../../../frame/text/t.ts'
import { environmentLabelOf } from '../../../projects/machines/machine.ts'
import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import type { ThreadMention } from './buildMentionResults.ts'
import { HOME_LABEL } from '../../../projects/projectLabel.ts'

export type MentionableThread = Pick<
  Thread,
  | 'id'
  | 'projectId'
  | 'workspaceId'
  | 'remoteServerId'
  | 'title'
  | 'updatedAt'
  | 'worktreePath'
  | 'worktreeBranch'
>

/**
 * A single cache for all callers, so it must not depend on a particular composer. It only changes
 * in `selectMentionableThreads`.
 */
let last: { threads: readonly Thread[]; mentionable: readonly MentionableThread[] } = {
  threads: [],
  mentionable: [],
}

/**
 * Returns the threads that "@" can mention. Returns the same array until a displayed detail changes, so that
 * components don't render on every change of a thread.
 */
export function selectMentionableThreads(threads: readonly Thread[]): readonly MentionableThread[] {
  if (threads === last.threads) return last.mentionable
  const next = threads
    .filter(({ archived }) => !archived)
    .map(
      ({ id, projectId, workspaceId, remoteServerId, title, updatedAt, worktreePath, worktreeBranch }) => ({
        id,
        projectId,
        workspaceId,
        remoteServerId,
        title,
        updatedAt,
        worktreePath,
        worktreeBranch,
      }),
    )
  // Compares by position, so a changed order counts as a change, too. `shallow` suffices because
  // the copies have no nested objects of their own.
  const isSame =
    next.length === last.mentionable.length &&
    next.every((thread, index) => shallow(thread, last.mentionable[index]))
  last = { threads, mentionable: isSame ? last.mentionable : next }
  return last.mentionable
}

export type MentionSurroundings = {
  projects: ReadonlyMap<string, Project>
  /** The ids of the composer's project, which has another id on each machine. */
  ownProjectIds: ReadonlySet<string>
  /**
   * Compared strictly with the path of each thread. If both are undefined, they count as the same
   * worktree.
   */
  worktreePath?: string
  /**
   * Returning undefined leaves the machine out of the mention.
   */
  hostLabel: (hostId: string) => string | undefined
  isReachable: (hostId: string) => boolean
}

/**
 * Sorts threads by distance: the composer's project, other projects, unreachable machines. Within each, the
 * same worktree comes first, then the newest thread.
 */
export function threadMentionCandidates(
  threads: readonly MentionableThread[],
  around: MentionSurroundings,
): ThreadMention[] {
  return threads
    .flatMap((thread) => {
      const project = around.projects.get(thread.projectId)
      const isHome = isHomeProjectId(thread.projectId)
      // Leaves out threads of unknown projects. Home threads need no project.
      if (!project && !isHome) return []
      // The thread's own machine takes precedence over that of its project. Without either, the
      // thread counts as reachable.
      const hostId = thread.remoteServerId ?? project?.remoteServerId
      const isOwn = around.ownProjectIds.has(thread.projectId)
      const hostLabel = hostId && around.hostLabel(hostId)
      const mention: ThreadMention = {
        threadId: thread.id,
        title: thread.title,
        updatedAt: thread.updatedAt,
        projectName: isOwn ? undefined : isHome ? t(HOME_LABEL) : project?.name,
        environmentName: hostLabel
          ? project
            ? environmentLabelOf(project, hostLabel)
            : hostLabel
          : undefined,
        worktreeName: thread.worktreePath && (thread.worktreeBranch ?? pathBaseName(thread.worktreePath)),
      }
      const distance = hostId && !around.isReachable(hostId) ? 2 : isOwn ? 0 : 1
      // Doubling the distance lets the worktree decide only within a distance. Another worktree of
      // the own project gets 2 * 0 + 1 = 1, the same worktree path in another project 2 * 1 + 0 =
      // 2. Threads on unreachable machines get 4 or 5, even in the own project.
      return { mention, rank: 2 * distance + Number(thread.worktreePath !== around.worktreePath) }
    })
    .toSorted((a, b) => a.rank - b.rank || Date.parse(b.mention.updatedAt) - Date.parse(a.mention.updatedAt))
    .map(({ mention }) => mention)
}
