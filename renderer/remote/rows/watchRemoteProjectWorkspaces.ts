import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { projectsById } from '../../state/selectors/records.ts'
import { isHostOriginatedApplication, runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { remoteServers } from '../servers/state.ts'
import { recordProjectWorkspaces } from './projectWorkspaces.ts'

let stopWatching: (() => void) | undefined

/**
 * Keeps the workspaces of hosts' projects: a project that the user moves stays where they put it, and one that they never
 * touched goes along with a project of the same name on this machine.
 */
export function watchRemoteProjectWorkspaces(): () => void {
  stopWatching ??= useAppStore.subscribe(
    ({ projects }) => projects,
    (projects, before) => {
      if (!isHostOriginatedApplication()) followMoves(projects, before)
    },
  )
  return () => {
    stopWatching?.()
    stopWatching = undefined
  }
}

function followMoves(projects: readonly Project[], before: readonly Project[]): void {
  const beforeById = projectsById(before)
  const isMoved = (project: Project) => {
    const held = beforeById.get(project.id)
    return held !== undefined && held.workspaceId !== project.workspaceId
  }
  const { projectWorkspaceIds } = remoteServers.getState()
  const hasChoice = ({ remoteServerId = '', remoteId = '' }: Project) =>
    projectWorkspaceIds[remoteServerId]?.[remoteId] !== undefined

  const next = projects.map((project) => {
    if (!project.remoteServerId || isHomeProject(project) || isMoved(project) || hasChoice(project))
      return project
    const namesake = projects.find((local) => !local.remoteServerId && local.name === project.name)
    // Without one, the project stays where it is: a list must not lose it because another project went.
    return namesake ? withFields(project, { workspaceId: namesake.workspaceId }) : project
  })
  if (next.some((project, index) => project !== projects[index])) {
    runAsHostOriginated(() => useAppStore.setState({ projects: next }))
  }

  recordProjectWorkspaces(
    projects.flatMap((project) => {
      const { remoteServerId, remoteId, workspaceId } = project
      if (!remoteServerId || !remoteId || !isMoved(project)) return []
      return { desktopId: remoteServerId, remoteId, workspaceId: workspaceId ?? null }
    }),
    { explicit: true },
  )
}
