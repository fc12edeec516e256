/*
 * Writes workspaces to the shared settings store, and a project's workspace to both the app store
 * and the host.
 */
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { WORKSPACE_ICONS } from '../../../projects/icons/WorkspaceIcon.tsx'
import { setProjectWorkspaceOnHost } from '../../../remote/catalog/intents.ts'
import { useAppStore } from '../../../state/app/store.ts'

/** Creates a workspace. Its icon is one that no other workspace uses, if there is one left. */
export function createWorkspace(name: string): void {
  const { workspaces, setWorkspaces } = useSharedSettingsStore.getState()
  // Takes the first unused key. Once all are taken, find returns undefined and the spread below
  // leaves the icon out.
  const icon = Object.keys(WORKSPACE_ICONS).find((free) => !workspaces.some((other) => other.icon === free))
  setWorkspaces([
    ...workspaces,
    { id: crypto.randomUUID(), name, createdAt: new Date().toISOString(), ...(icon && { icon }) },
  ])
}

export function renameWorkspace(id: string, name: string): void {
  const { workspaces, setWorkspaces } = useSharedSettingsStore.getState()
  // An unknown id changes no entry.
  setWorkspaces(workspaces.map((workspace) => (workspace.id === id ? { ...workspace, name } : workspace)))
}

/**
 * Undefined takes the project out of its workspace. The local store comes first, so the page
 * needn't wait for the host.
 */
export function fileProject(projectId: string, workspaceId: string | undefined): void {
  useAppStore.getState().setProjectWorkspace(projectId, workspaceId)
  setProjectWorkspaceOnHost(projectId, workspaceId)
}
