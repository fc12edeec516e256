import type { Workspace } from '../../contracts/records/projects/project.ts'
import type { ByHostProject } from '../servers/types.ts'
import { remoteServers } from '../servers/state.ts'

/** The workspace in which this client shows a host's project, or null for none. */
export interface ProjectWorkspaceAssignment {
  /** The connection key of the project's host. */
  desktopId: string
  remoteId: string
  workspaceId: string | null
}

/**
 * Stores the workspaces of projects. `explicit` means that they were changed in this client, so that a
 * browser client no longer replaces them with the host's workspaces.
 */
export function recordProjectWorkspaces(
  assignments: readonly ProjectWorkspaceAssignment[],
  { explicit = false }: { explicit?: boolean } = {},
): void {
  remoteServers.setState(({ projectWorkspaceIds, explicitProjectWorkspaceIds }) => {
    let ids = projectWorkspaceIds
    let explicitIds = explicitProjectWorkspaceIds
    for (const { desktopId, remoteId, workspaceId } of assignments) {
      if (ids[desktopId]?.[remoteId] === workspaceId) continue
      ids = withEntry(ids, desktopId, remoteId, workspaceId)
      if (explicit) explicitIds = withEntry(explicitIds, desktopId, remoteId, true)
    }
    return { projectWorkspaceIds: ids, explicitProjectWorkspaceIds: explicitIds }
  })
}

interface WorkspaceEvidence {
  /** The stored workspace of the project, or null for none. */
  choice: string | null | undefined
  isExplicit: boolean
  /** The workspace of a local project with the same name, or null if that project has none. */
  inherited: string | null | undefined
  /** The workspace in which the project is currently shown. */
  current: string | undefined
  /** The workspace in which the host has the project, converted to one of this client. */
  hosts: string | undefined
  active: string | undefined
  known: ReadonlySet<string>
  /** Set in a browser client, which uses the host's workspaces until the user chooses another one. */
  followsHost: boolean
}

/**
 * Selects the workspace in which to show a project. If `isNew` is true, the caller should store the choice,
 * so that the project stays there when other workspaces are added or removed.
 */
export function chooseProjectWorkspace(evidence: WorkspaceEvidence): {
  workspaceId: string | undefined
  isNew: boolean
} {
  const { choice, isExplicit, inherited, current, hosts, active, known, followsHost } = evidence
  const adopted = followsHost && !isExplicit && !inherited ? hosts : undefined
  const override = adopted ?? choice
  if (override === null || (override === undefined && inherited === null))
    return { workspaceId: undefined, isNew: false }
  const workspaceId =
    [override, inherited, current, hosts, active].find((id) => id && known.has(id)) ?? undefined
  const isNew = followsHost && !inherited && workspaceId !== undefined && (choice === undefined || !!adopted)
  return { workspaceId, isNew }
}

/** Finds the local workspace that corresponds to a workspace of the host, by id or else by name. */
export function localWorkspaceId(
  hostWorkspaceId: string | undefined,
  hostWorkspaces: readonly Workspace[],
  workspaces: readonly Workspace[],
): string | undefined {
  if (!hostWorkspaceId) return undefined
  const name = hostWorkspaces.find(({ id }) => id === hostWorkspaceId)?.name
  const same = workspaces.find(({ id }) => id === hostWorkspaceId)
  return (same ?? workspaces.find((workspace) => workspace.name === name))?.id
}

function withEntry<T>(
  maps: ByHostProject<T>,
  connectionKey: string,
  hostProjectId: string,
  value: T,
): ByHostProject<T> {
  return { ...maps, [connectionKey]: { ...maps[connectionKey], [hostProjectId]: value } }
}
