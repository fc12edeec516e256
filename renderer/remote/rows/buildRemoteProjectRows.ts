import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { mergeCatalogRow } from '../../runtime/catalogSync/rows.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { projectRemoteProject } from '../../runtime/values/remoteIds.ts'
import { overlayOptimisticPatch, type PendingEdits } from '../../state/app/pendingEdits.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { projectsById } from '../../state/selectors/records.ts'
import { absorbPendingProjectRows } from '../catalog/removalPendingProjects.ts'
import { remoteServers } from '../servers/state.ts'
import { currentWorkspaceId } from './activeWorkspace.ts'
import {
  chooseProjectWorkspace,
  localWorkspaceId,
  recordProjectWorkspaces,
  type ProjectWorkspaceAssignment,
} from './projectWorkspaces.ts'

/**
 * The user's changes that the host hasn't applied yet, keyed by project id. Undefined once it has applied all
 * of them.
 */
type ProjectEdits = Map<string, PendingEdits<Project> | undefined>

/**
 * Converts the host's projects to those of this client, with local ids and the names and workspaces that the
 * user chose here.
 */
export function buildRemoteProjectRows(
  key: string,
  projects: readonly Project[],
): { rows: readonly Project[]; pendingEdits: ProjectEdits } {
  const choices = remoteServers.getState()
  const { projects: held, pendingEditsByProjectId } = useAppStore.getState()
  const pendingEdits: ProjectEdits = new Map()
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
      const namesake = held.find((local) => !local.remoteServerId && local.name === name)
      const chosen = chooseProjectWorkspace({
        choice: choices.projectWorkspaceIds[key]?.[project.id],
        isExplicit: choices.explicitProjectWorkspaceIds[key]?.[project.id] === true,
        inherited: namesake && (namesake.workspaceId ?? null),
        current: existing?.workspaceId,
        hosts: localWorkspaceId(project.workspaceId, choices.hostWorkspaces[key] ?? [], workspaces),
        active,
        known,
        followsHost,
      })
      workspaceId = chosen.workspaceId
      if (chosen.isNew && workspaceId) assignments.push({ desktopId: key, remoteId: project.id, workspaceId })
    }
    // Hosts may omit a project's MCP servers. In this case, keep the known ones. Otherwise use the host's,
    // which may have been changed in another window.
    const mcpServers = row.mcpServers ?? existing?.mcpServers
    const shown = withFields(row, { name, workspaceId, ...(mcpServers && { mcpServers }) })
    const edits = pendingEditsByProjectId[row.id]
    const edited = overlayOptimisticPatch(edits, shown)
    if (edits) pendingEdits.set(row.id, edited.edits)
    return mergeCatalogRow(existing, edited.row)
  })
  recordProjectWorkspaces(assignments)
  return { rows: absorbPendingProjectRows(rows), pendingEdits }
}
