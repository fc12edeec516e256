import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { mergeCatalogRow } from '../../runtime/catalogSync/rows.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { projectRemoteProject } from '../../runtime/values/remoteIds.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { projectsById } from '../../state/selectors/records.ts'
import { overlayOptimisticPatch } from '../catalog/patches.ts'
import { absorbPendingProjectRows } from '../catalog/removalPendingProjects.ts'
import { remoteServers } from '../servers/state.ts'
import { currentWorkspaceId } from './activeWorkspace.ts'
import {
  chooseProjectWorkspace,
  localWorkspaceId,
  recordProjectWorkspaces,
  type ProjectWorkspaceAssignment,
} from './projectWorkspaces.ts'

/** The host's projects as this client shows them: with its own ids, and the names and workspaces chosen here. */
export function buildRemoteProjectRows(key: string, projects: readonly Project[]): readonly Project[] {
  const choices = remoteServers.getState()
  const held = useAppStore.getState().projects
  const heldById = projectsById(held)
  const { workspaces } = useSharedSettingsStore.getState()
  const known = new Set(workspaces.map(({ id }) => id))
  const active = currentWorkspaceId()
  const followsHost = isBrowserHost()
  const assignments: ProjectWorkspaceAssignment[] = []

  const rows = projects.map((project) => {
    const row = projectRemoteProject(key, project)
    const existing = heldById.get(row.id)
    const name = choices.projectNameOverrides[key]?.[project.id] ?? project.name
    let workspaceId: string | undefined
    if (!isHomeProject(row)) {
      const chosen = chooseProjectWorkspace({
        choice: choices.projectWorkspaceIds[key]?.[project.id],
        isExplicit: choices.explicitProjectWorkspaceIds[key]?.[project.id] === true,
        inherited: held.find((local) => !local.remoteServerId && local.name === name)?.workspaceId,
        current: existing?.workspaceId,
        hosts: localWorkspaceId(project.workspaceId, choices.hostWorkspaces[key] ?? [], workspaces),
        active,
        known,
        followsHost,
      })
      workspaceId = chosen.workspaceId
      if (chosen.isNew && workspaceId) assignments.push({ desktopId: key, remoteId: project.id, workspaceId })
    }
    // A host may leave them out. Where it tells them, another window may have changed them.
    const mcpServers = row.mcpServers ?? existing?.mcpServers
    const shown = withFields(row, { name, workspaceId, ...(mcpServers && { mcpServers }) })
    return mergeCatalogRow(existing, overlayOptimisticPatch('project', shown))
  })
  recordProjectWorkspaces(assignments)
  return absorbPendingProjectRows(rows)
}
