/*
 * Connects projects to the paired machines that hold them. The hooks read servers and statuses
 * from the store and pass them to the plain functions of `machine.ts`, which do the actual
 * matching. They build on each other: the resolver for remote info feeds the one for machine
 * entries, which in turn feeds the list for a project group.
 */
import { useCallback, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { isHomeProjectId, type Project } from '../../contracts/records/projects/project.ts'
import { isRemoteServerUnavailable } from '../../remote/servers/availability.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServerStatus } from '../../remote/servers/types.ts'
import { useProjectGroup } from '../groups/useProjectGroups.ts'
import {
  environmentLabelOf,
  findServer,
  isHostWorthNaming,
  type MachineEntry,
  machineOfProject,
  type PlacedProject,
  projectConnectionKey,
  type ProjectRemoteInfo,
  projectRemoteInfo,
} from './machine.ts'
import { stripDesktopLabelPrefix } from './machineLabels.ts'

/**
 * Returns the connection status of each paired machine, keyed by its connection key. The result stays the
 * same object until a status changes.
 */
export function useRemoteServerStatuses(): Readonly<Record<string, RemoteServerStatus>> {
  // The selector builds a new object on each run. Without the shallow comparison, the memos and
  // callbacks that depend on the result would be renewed for nothing.
  return remoteServers(
    useShallow(({ runtime }) =>
      Object.fromEntries(Object.entries(runtime).map(([key, { status }]) => [key, status])),
    ),
  )
}

export function useProjectRemoteInfoResolver(): (project: PlacedProject | undefined) => ProjectRemoteInfo {
  const servers = remoteServers((state) => state.servers)
  const statuses = useRemoteServerStatuses()
  // The function gets a new identity when servers or statuses change, which is what makes the
  // memos of its callers recompute.
  return useCallback((project) => projectRemoteInfo(project, servers, statuses), [servers, statuses])
}

export function useProjectRemoteInfo(project: PlacedProject | undefined): ProjectRemoteInfo {
  const infoOf = useProjectRemoteInfoResolver()
  return useMemo(() => infoOf(project), [infoOf, project])
}

export function useProjectMachineResolver(): (project: Project) => MachineEntry {
  const infoOf = useProjectRemoteInfoResolver()
  return useCallback(
    (project) => {
      const info = infoOf(project)
      return { project, machine: machineOfProject(project, info), isHostNamed: isHostWorthNaming(info) }
    },
    [infoOf],
  )
}

/** Returns the machines of a project. Empty unless there are several. */
export function useProjectGroupMachineEntries(projectId: string): MachineEntry[] {
  const members = useProjectGroup(projectId)?.members
  const machineFor = useProjectMachineResolver()
  // The home project gives an empty list even if its group has several members.
  return useMemo(
    () => (!members || members.length < 2 || isHomeProjectId(projectId) ? [] : members.map(machineFor)),
    [members, machineFor, projectId],
  )
}

/** Whether the project's machine can't be reached. Outside of components, use `isProjectHostOffline`. */
export function useIsProjectUnreachable(project: Pick<Project, 'remoteServerId'> | undefined): boolean {
  // The selector returns a boolean, so the component renders again only when the answer flips, not
  // on each status change. Without a project, the answer is false.
  return remoteServers(
    ({ runtime }) =>
      project !== undefined &&
      isRemoteServerUnavailable(project, runtime[project.remoteServerId ?? '']?.status),
  )
}

export function projectEnvironmentLabel(project: PlacedProject): string {
  // Reads the store once without subscribing, so a component that shows this label doesn't update
  // by itself when the server is renamed.
  const server = findServer(remoteServers.getState().servers, projectConnectionKey(project))
  return environmentLabelOf(project, server && stripDesktopLabelPrefix(server.label))
}
