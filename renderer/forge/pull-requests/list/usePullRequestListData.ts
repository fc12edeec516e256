import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import type { PrListSummary } from '../../../contracts/records/git/pullRequest.ts'
import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { repositoryKeyOf } from '../../../contracts/wire/gitRemote.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { useReviewHostOnline } from '../../../remote/browserClient/reviewOwner.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { pullRequestIsActive } from '../../../state/git/pullRequests/badgeState.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { branchPrKey, listedPrKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { useActiveWorkspaceProjectFilter } from '../../../state/selectors/workspaces.ts'

import {
  dedupeProjectsByRepository,
  dedupePullRequestEntries,
  prListAccountKey,
  type PrListEntry,
  type PrListState,
} from './filterPullRequests.ts'

export type PrListFailure = { project: Project; message: string }

export type PrListData = {
  /** The projects from which pull requests are loaded: one for each repository. */
  projects: readonly Project[]
  entries: readonly PrListEntry[]
  /** Whether a project has older pull requests that weren't read. */
  hasMore: boolean
  failures: readonly PrListFailure[]
  loading: boolean
  refresh: () => void
  accountKey: (entry: PrListEntry) => string | undefined
}

type Listed = {
  pullRequests: readonly PrListSummary[]
  hasMore?: boolean | undefined
  viewerLogin?: string | undefined
}
type Answers = {
  /** Identifies the projects and the state (such as open or closed) for which `listed` was loaded. */
  scope: string
  listed: Readonly<Record<string, Listed>>
  /** Identifies the attempt to load the pull requests in which `failures` occurred. */
  load: string
  failures: readonly { projectId: string; message: string }[]
  isDone: boolean
}

const NOTHING: Answers = { scope: '', listed: {}, load: '', failures: [], isDone: false }

/** The pull requests of all projects, read in parallel. */
export function usePullRequestListData(remoteDesktopId: string | undefined, state: PrListState): PrListData {
  const projects = useEligibleProjects(remoteDesktopId)
  const isOnline = useReviewHostOnline()
  const [refreshes, setRefreshes] = useState(0)
  const [held, setHeld] = useState(NOTHING)

  // Compare only the fields that the list needs. A project's other fields change with each prompt, and would
  // reload the list.
  const scope = JSON.stringify([projects.map(({ id, location }) => [id, location]), state])
  const load = JSON.stringify([scope, refreshes, isOnline])
  const answers = held.scope === scope ? held : NOTHING
  const isThisLoad = held.load === load

  useEffect(() => {
    let isWanted = true
    const change = (next: (last: Answers) => Partial<Answers>) => {
      if (!isWanted) return
      setHeld((last) => {
        const base = last.scope === scope ? last : NOTHING
        const current = base.load === load ? base : { ...base, scope, load, failures: [], isDone: false }
        return { ...current, ...next(current) }
      })
    }
    const reads = projects.map(async ({ id: projectId, location: projectLocation }) => {
      try {
        const answer =
          state === 'open'
            ? await callHost('ghListPullRequests', { projectLocation })
            : await callHost('forgeListPullRequestsInState', { projectLocation, state })
        change(({ listed }) => ({ listed: { ...listed, [projectId]: answer } }))
      } catch (error) {
        const message = translateErrorMessage(error)
        change(({ failures }) => ({ failures: [...failures, { projectId, message }] }))
      }
    })
    void Promise.all(reads).then(() => change(() => ({ isDone: true })))
    return () => {
      isWanted = false
    }
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- `load` includes the other dependencies
  }, [load])

  const entries = useMemo(() => {
    const all = projects.flatMap((project) =>
      (answers.listed[project.id]?.pullRequests ?? []).map((summary) => ({ project, summary })),
    )
    return dedupePullRequestEntries(all, projects)
  }, [projects, answers.listed])
  return {
    projects,
    entries: useUpdated(entries, state),
    hasMore: projects.some(({ id }) => answers.listed[id]?.hasMore),
    failures: isThisLoad
      ? held.failures.flatMap(({ projectId, message }) => {
          const project = projects.find(({ id }) => id === projectId)
          return project ? { project, message } : []
        })
      : [],
    loading: projects.length > 0 && !(isThisLoad && held.isDone),
    refresh: () => setRefreshes((count) => count + 1),
    accountKey: ({ project, summary }) => prListAccountKey(summary, answers.listed[project.id]?.viewerLogin),
  }
}

function useEligibleProjects(remoteDesktopId: string | undefined): readonly Project[] {
  const isInWorkspace = useActiveWorkspaceProjectFilter()
  const projects = useAppStore(
    useShallow((state) =>
      state.projects.filter(
        (project) =>
          !project.disabled &&
          !isHomeProject(project) &&
          isInWorkspace(project) &&
          (remoteDesktopId === undefined || project.remoteServerId === remoteDesktopId),
      ),
    ),
  )
  const identities = useGitStatusStore(
    useShallow(({ statuses }) =>
      projects.map(({ id }) => {
        const remote = statuses[id]?.remoteInfo
        return remote ? repositoryKeyOf(remote.url) : null
      }),
    ),
  )
  return useMemo(
    () => dedupeProjectsByRepository(projects, (project) => identities[projects.indexOf(project)]),
    [projects, identities],
  )
}

/**
 * Merges in newer data from the store, such as a merge or a new title from this app. Removes pull requests
 * that no longer have the listed state.
 */
function useUpdated(entries: readonly PrListEntry[], state: PrListState): readonly PrListEntry[] {
  const known = useGitStatusStore(
    useShallow(({ prData }) =>
      entries.map(({ project: { id }, summary: { pr, headBranch } }) => {
        const opened = prData[listedPrKey(id, headBranch, pr.number)]
        const ofBranch = prData[branchPrKey(id, headBranch)]
        const isNewer = opened && ofBranch?.number === pr.number && ofBranch.updatedAt > opened.updatedAt
        return opened?.state === 'merged' || !isNewer ? (opened ?? ofBranch) : ofBranch
      }),
    ),
  )
  return useMemo(
    () =>
      entries.flatMap((entry, index) => {
        const { pr } = entry.summary
        const later = known[index]
        if (later?.number !== pr.number) return entry
        const isOlder = later.updatedAt < pr.updatedAt
        // The stored state is older than the one in the list. Only use it if the pull request was merged,
        // which is final. A closed one may have been reopened elsewhere.
        if (isOlder && later.state !== 'merged') return entry
        const isThere = state === 'all' || (pullRequestIsActive(later.state) ? 'open' : later.state) === state
        if (!isThere) return []
        return isOlder ? entry : { ...entry, summary: { ...entry.summary, pr: later } }
      }),
    [entries, known, state],
  )
}
