/*
 * Gives a client without workspaces two default ones and puts its unfiled projects into the first.
 * Settings are loaded before the check, and the new workspaces are stored before projects receive
 * their id. A browser client records the assignments in `remoteServers` and patches the project
 * rows itself, while other clients leave this to `refileProjects`.
 */
import { isHomeProject, type Project, type Workspace } from '../../contracts/records/projects/project.ts'
import {
  useSharedSettingsStore,
  waitForSharedSettingsHydration,
} from '../../contracts/settings/sharedSettingsStore.ts'
import { msg, t } from '../../frame/text/t.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { rehydrateRemoteServers, remoteServers } from '../servers/state.ts'
import { recordProjectWorkspaces } from './projectWorkspaces.ts'

/**
 * Creates the default workspaces if there are none. Waits until the settings are loaded, so that the defaults
 * never replace the user's workspaces.
 */
export async function ensureDefaultWorkspaces(): Promise<void> {
  await waitForSharedSettingsHydration()
  // `fileUnfiledProjects` reads the user's earlier choices from this store. Before it is hydrated,
  // a project that was deliberately left without a workspace would look unfiled.
  if (isBrowserHost() && !remoteServers.persist.hasHydrated()) await rehydrateRemoteServers()
  const { workspaces, setWorkspaces } = useSharedSettingsStore.getState()
  if (workspaces.length > 0) return
  const [target, ...others] = createDefaultWorkspaces()
  setWorkspaces([target, ...others])
  if (isBrowserHost()) fileUnfiledProjects(target.id)
  else useAppStore.getState().refileProjects(undefined, target.id)
}

function createDefaultWorkspaces(): [Workspace, ...Workspace[]] {
  const createdAt = new Date().toISOString()
  const workspace = (name: string, icon: string) => ({ id: crypto.randomUUID(), name, icon, createdAt })
  return [
    workspace(t(msg('Work', 'name of a workspace, beside Personal')), 'briefcase'),
    workspace(t(msg('Personal', 'name of a workspace, beside Work')), 'heart'),
  ]
}

/** Adds projects without a workspace to this one, except for those where the user chose to have none. */
function fileUnfiledProjects(workspaceId: string): void {
  const { projectWorkspaceIds } = remoteServers.getState()
  // A stored null also counts as a choice, because it means that the project has no workspace.
  // Only a missing entry is undefined.
  const hasChoice = ({ remoteServerId = '', remoteId = '' }: Project) =>
    projectWorkspaceIds[remoteServerId]?.[remoteId] !== undefined
  const isUnfiled = (project: Project) =>
    !project.workspaceId && !isHomeProject(project) && !hasChoice(project)
  const { projects } = useAppStore.getState()
  recordProjectWorkspaces(
    projects
      .filter(isUnfiled)
      .flatMap(({ remoteServerId, remoteId }) =>
        remoteServerId && remoteId ? { desktopId: remoteServerId, remoteId, workspaceId } : [],
      ),
  )
  // `isUnfiled` still uses the assignments read at the start. With the ones just recorded, these
  // projects would count as chosen and their rows would stay unchanged.
  runAsHostOriginated(() =>
    useAppStore.setState({
      projects: projects.map((project) =>
        isUnfiled(project) ? withFields(project, { workspaceId }) : project,
      ),
    }),
  )
}
