import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { FolderChangeNoticeSchema } from '../../../contracts/records/hosts/hostEvent.ts'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { lookForMissingPaths } from '../../../files/foundPaths.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { readBridge } from '../../../runtime/bridge.ts'
import { subscribeVisibleWorktrees } from '../status/visibleWorktrees.ts'
import { stopPendingCheckWatch, watchPendingChecks } from '../pullRequests/pendingChecks.ts'
import { useAppStore } from '../../app/store.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { filesChanged } from './filesChanged.ts'
import { selectProjectsInView } from './selectProjectsInView.ts'
import { WatchedProject } from './WatchedProject.ts'

const FIRST_FETCH_MS = 5000
const FETCH_IN_VIEW_MS = 2 * 60_000
const FETCH_OTHERS_MS = 10 * 60_000
const WSL_POLL_MS = 3000
/**
 * Delay that combines many changes into one update: list rows appear one by one, and threads change with
 * every step of an agent.
 */
const RESYNC_MS = 100

/**
 * Watches the git state of all projects, or only of one, whenever their hosts are reachable. Returns a
 * function that stops this.
 */
export function startGitRefresh(onlyProjectId?: string): () => void {
  const watched = new Map<string, WatchedProject>()
  let resyncTimer: ReturnType<typeof setTimeout> | undefined
  let inViewAtLastFetch: ReadonlySet<string> = new Set()

  function followProjects(): void {
    const state = useAppStore.getState()
    const wanted = state.projects.filter((each) => (onlyProjectId ?? each.id) === each.id && isFollowed(each))
    for (const [id, held] of watched) {
      const project = wanted.find((each) => each.id === id)
      if (project && isSameData(project.location, held.project.location)) continue
      watched.delete(id)
      held.stop({ isReachable: isReachable(held.project) })
      // The project has moved, and its known git status belongs to the previous folder.
      if (project) useGitStatusStore.getState().clearStatus(id)
    }
    const added = wanted.filter(({ id }) => !watched.has(id))
    // The projects of a host are read one after another, so start with those on screen.
    const inView = selectProjectsInView(state)
    added.sort((a, b) => Number(inView.has(b.id)) - Number(inView.has(a.id)))
    for (const project of added) {
      watched.set(project.id, new WatchedProject(project))
      // Read the files again, because their changes weren't reported while the host was disconnected.
      filesChanged(project.id)
    }
    if (added.length > 0) lookForMissingPaths()
  }

  function scheduleResync(): void {
    resyncTimer ??= setTimeout(() => {
      resyncTimer = undefined
      for (const each of watched.values()) each.syncWorktrees()
      watchPendingChecks([...watched.values()].map(({ project }) => project))
    }, RESYNC_MS)
  }

  function takeEvent(message: unknown): void {
    // Check the type first, because every streamed word of every agent passes through here.
    if (!isRecord(message) || (message.type !== 'git-changed' && message.type !== 'project-tree-changed'))
      return
    const event = FolderChangeNoticeSchema.safeParse(message).data
    if (!event) return
    if (event.type === 'project-tree-changed') filesChanged(event.projectId, event.worktreePath)
    if (event.gitChanged !== false) watched.get(event.projectId)?.changed(event.worktreePath)
  }

  function fetchDue(): void {
    if (!document.hasFocus()) return
    const inView = selectProjectsInView(useAppStore.getState())
    for (const [id, each] of watched) {
      if (!inView.has(id)) each.fetchIfOlderThan(FETCH_OTHERS_MS)
      else each.fetchIfOlderThan(inViewAtLastFetch.has(id) ? FETCH_IN_VIEW_MS : 0)
    }
    inViewAtLastFetch = inView
  }

  function pollWsl(): void {
    if (!document.hasFocus()) return
    for (const id of selectProjectsInView(useAppStore.getState())) watched.get(id)?.pollIfWsl()
  }

  const firstFetch = setTimeout(fetchDue, FIRST_FETCH_MS)
  const intervals = [setInterval(fetchDue, FETCH_IN_VIEW_MS), setInterval(pollWsl, WSL_POLL_MS)]
  const stops = [
    readBridge()?.onSupervisorEvent?.(takeEvent),
    remoteServers.subscribe(followProjects),
    subscribeVisibleWorktrees(scheduleResync),
    useAppStore.subscribe((now, before) => {
      if (now.projects !== before.projects) followProjects()
      if (now.view !== before.view || now.threads !== before.threads) scheduleResync()
    }),
    useGitStatusStore.subscribe(scheduleResync),
  ]
  followProjects()

  return () => {
    for (const stop of stops) stop?.()
    for (const interval of intervals) clearInterval(interval)
    clearTimeout(firstFetch)
    clearTimeout(resyncTimer)
    stopPendingCheckWatch()
    for (const each of watched.values()) each.stop({ isReachable: isReachable(each.project) })
  }
}

/**
 * Whether to watch the project. The home project stands for work outside any repository, and its folder is
 * far too large to watch.
 */
function isFollowed(project: Project): boolean {
  return !project.disabled && !isHomeProject(project) && isReachable(project)
}

/**
 * Whether the project's host is connected. A host that is reconnecting doesn't count: it may have restarted,
 * and must then be asked again to watch the project's files.
 */
function isReachable({ remoteServerId }: Project): boolean {
  return !remoteServerId || remoteServers.getState().runtime[remoteServerId]?.status === 'online'
}
