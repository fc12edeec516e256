import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { projectsById } from '../../state/selectors/records.ts'
import { isHostOriginatedApplication, runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { remoteServers } from '../servers/state.ts'
import { recordProjectWorkspaces } from './projectWorkspaces.ts'

let stopWatching: (() => void) | undefined

/**
 * Keeps the hosts' projects in the right workspaces while the list of projects changes. If the user moves a
 * host's project, its new workspace is stored. Projects without a stored workspace follow the local project
 * with the same name.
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
    // A host's project is shown in the workspace of the local project with the same name. If there is none,
    // keep the workspace, so that removing the local project doesn't move the host's project.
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
