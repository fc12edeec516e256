/*
 * Decides which projects are followed and passes events and timer ticks on to them. The `followed`
 * map is the shared state: it is matched against the app's projects whenever these or the remote
 * servers change, and host events find their project in it by id. Fetches and WSL polls run on
 * intervals, and only while the window has focus. The function returned by `startGitRefresh`
 * undoes all of it.
 */
import { useEffect } from 'react'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { FolderChangeNoticeSchema } from '../../contracts/records/hosts/hostEvent.ts'
import { projectLocationsEqual } from '../../contracts/records/projects/location.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { projectsInView } from '../../sidebar/gitStatus/projectsInView.ts'
import { pruneGitPollingState } from '../../sidebar/gitStatus/refreshProjectGitStatus.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { filesChanged } from './filesChanged.ts'
import { FETCH_IN_VIEW_MS, type FollowedProject, followProject } from './followProject.ts'

const FIRST_FETCH_MS = 5000
const WSL_POLL_MS = 3000

/** Keeps the git state of all projects current, or of one. A window mounts it once. */
export function useGitRefresh(enabled: boolean, projectId?: string): void {
  // A change of either value runs the cleanup first, so following starts over with an empty map.
  useEffect(() => (enabled ? startGitRefresh(projectId) : undefined), [enabled, projectId])
}

export function startGitRefresh(onlyProjectId?: string): () => void {
  const followed = new Map<string, FollowedProject>()

  function follow(projects: Project[]): void {
    for (const [id, held] of followed) {
      // A project whose location changed counts as gone: it is stopped here and followed anew by
      // the loop below.
      if (
        projects.some(
          (project) => project.id === id && projectLocationsEqual(project.location, held.project.location),
        )
      )
        continue
      held.stop({ isHostThere: isHostThere(held.project) })
      followed.delete(id)
      pruneGitPollingState(new Set(followed.keys()))
    }
    for (const project of projects)
      if (!followed.has(project.id)) followed.set(project.id, followProject(project))
  }

  function followActiveProjects(): void {
    // Without `onlyProjectId`, the id is compared with itself, so that condition holds for every
    // project.
    const isCovered = (project: Project) =>
      !project.disabled && !isHomeProject(project) && project.id === (onlyProjectId ?? project.id)
    // A project whose remote server goes offline drops out here and is stopped without a call to
    // the host.
    follow(useAppStore.getState().projects.filter((project) => isCovered(project) && isHostThere(project)))
  }

  const syncWorktrees = () => followed.forEach((project) => project.syncWatchedWorktrees())

  function whileFocused(work: (project: FollowedProject, isInView: boolean) => void): void {
    if (!document.hasFocus()) return
    const inView = projectsInView()
    for (const [id, project] of followed) work(project, inView.has(id))
  }
  const fetchDue = () => whileFocused((project, isInView) => project.fetchIfDue(isInView))
  // Changes inside WSL don't reach a watcher outside it.
  const pollWsl = () =>
    whileFocused((each, isInView) => isInView && each.project.location.kind === 'wsl' && each.poll())

  function takeHostEvent(event: unknown): void {
    if (!isFolderChange(event)) return
    const notice = FolderChangeNoticeSchema.safeParse(event).data
    if (!notice) return
    // Only an explicit false skips the git refresh; a notice without the field counts as a git
    // change. Projects that aren't followed are passed over.
    if (notice.gitChanged !== false) followed.get(notice.projectId)?.changed(notice.worktreePath)
    if (notice.type === 'project-tree-changed') filesChanged(notice.projectId, notice.worktreePath)
  }

  followActiveProjects()
  const firstFetch = setTimeout(fetchDue, FIRST_FETCH_MS)
  // Every project is checked at the shorter interval, and `fetchIfDue` holds back those out of
  // view. One that comes into view waits for the next tick, up to 2 minutes.
  const intervals = [setInterval(fetchDue, FETCH_IN_VIEW_MS), setInterval(pollWsl, WSL_POLL_MS)]
  const subscriptions = [
    readBridge()?.onSupervisorEvent?.(takeHostEvent),
    remoteServers.subscribe(followActiveProjects),
    useAppStore.subscribe(({ projects }) => projects, followActiveProjects),
    useAppStore.subscribe(({ threads }) => threads, syncWorktrees),
    useAppStore.subscribe(({ view }) => view, syncWorktrees),
    usePanelStore.subscribe(syncWorktrees),
  ]
  return () => {
    clearTimeout(firstFetch)
    intervals.forEach(clearInterval)
    for (const unsubscribe of subscriptions) unsubscribe?.()
    // Comes after the unsubscribing, so no store change can fill the map again.
    follow([])
  }
}

/** A host that comes back may have been started anew, and must be asked to watch again. */
const isHostThere = ({ remoteServerId }: Project) =>
  !remoteServerId || remoteServers.getState().runtime[remoteServerId]?.status === 'online'

/** Every word of every agent passes here. */
const isFolderChange = (event: unknown) =>
  isRecord(event) && (event.type === 'git-changed' || event.type === 'project-tree-changed')
