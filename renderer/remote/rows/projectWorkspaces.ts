import type { Workspace } from '../../contracts/records/projects/project.ts'
import type { ByHostProject } from '../servers/types.ts'
import { remoteServers } from '../servers/state.ts'

/** Where a host's project is shown in this client; null for no workspace. */
export interface ProjectWorkspaceAssignment {
  /** The connection key. */
  desktopId: string
  remoteId: string
  workspaceId: string | null
}

/** Keeps the workspaces of projects. `explicit`: the user chose them, so nothing else may move the projects. */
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
  /** What is recorded for the project; null for no workspace. */
  choice: string | null | undefined
  isExplicit: boolean
  /** The workspace of a project of the same name on this machine; null when that one is in none. */
  inherited: string | null | undefined
  /** Where the project is shown now. */
  current: string | undefined
  /** Where its host files it, as a workspace of this client. */
  hosts: string | undefined
  active: string | undefined
  known: ReadonlySet<string>
  /** A browser client shows what its host does, until the user decides otherwise. */
  followsHost: boolean
}

/** `isNew`: to be recorded, so that the project stays there when others come and go. */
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

/** A host's workspace stands for ours of the same id, or of the same name. */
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
