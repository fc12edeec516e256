/*
 * Derives the project groups from three stores and caches the latest result at module level, so
 * that all callers share one grouping. The hooks subscribe to the three stores and read their
 * snapshot through the cache.
 */
import { useSyncExternalStore } from 'react'
import { shallow } from 'zustand/shallow'
import type { GitRemoteInfo } from '../../contracts/records/git/gitStatus.ts'
import { repositoryKeyOf } from '../../contracts/wire/gitRemote.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { buildProjectGroups, type ProjectGroup, type ProjectGrouping } from './buildProjectGroups.ts'
import { useProjectGroupStore } from './useProjectGroupStore.ts'

export function useProjectGroups(): ProjectGrouping {
  // React compares snapshots by identity. A new grouping object on each call would make it render
  // again without end, so the cache is required and not just faster.
  return useSyncExternalStore(subscribe, getProjectGroups)
}

export function useProjectGroup(projectId: string | undefined): ProjectGroup | undefined {
  return useSyncExternalStore(subscribe, () => getProjectGroups().groupByProjectId.get(projectId ?? ''))
}

/**
 * `sources` holds the store objects for a quick identity check, and `inputs` holds the values on
 * which the grouping really depends.
 */
let last: { sources: unknown[]; inputs: unknown[]; grouping: ProjectGrouping } | undefined

/**
 * Returns the project groups. The result is the same object until a project, a repository's remote or the
 * user's grouping changes.
 */
export function getProjectGroups(): ProjectGrouping {
  const { projects } = useAppStore.getState()
  const { statuses } = useGitStatusStore.getState()
  const { manualGroups } = useProjectGroupStore.getState()
  const sources = [projects, manualGroups, statuses]
  if (last?.sources.every((source, index) => source === sources[index])) return last.grouping

  // The rest of the git status changes whenever a file is saved, so only compare the remotes.
  const repoKeys = new Map(projects.map(({ id }) => [id, remoteKeyOf(statuses[id]?.remoteInfo)]))
  // The keys are in project order. Two lists can only match if `projects` is the same object, so
  // equal positions belong to the same project.
  const inputs = [projects, manualGroups, ...repoKeys.values()]
  const grouping =
    last && shallow(last.inputs, inputs)
      ? last.grouping
      : buildProjectGroups(projects, ({ id }) => repoKeys.get(id) ?? null, { manualGroups })
  // Stored even if the grouping is reused, so that the next call with the same statuses object
  // returns at the quick check.
  last = { sources, inputs, grouping }
  return grouping
}

const remoteKeyOf = (remote: GitRemoteInfo | null | undefined) =>
  remote ? repositoryKeyOf(remote.url) : null

/**
 * Defined outside the hooks so that its identity is stable. React would subscribe anew after a
 * render that passed a different function.
 */
function subscribe(listener: () => void): () => void {
  const ends = [useAppStore, useGitStatusStore, useProjectGroupStore].map((store) =>
    store.subscribe(listener),
  )
  return () => ends.forEach((end) => end())
}
