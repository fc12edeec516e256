import { startTransition } from 'react'
import type { CloneSource } from '../../contracts/procedures/groups/forgeCommandLine.ts'
import { locationHostPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { ProjectCommand } from '../../contracts/records/projects/projectCommand.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isHostOriginatedApplication } from '../../remote/catalog/hostOriginated.ts'
import type { CommandOptions } from '../../runtime/client/threads.ts'
import {
  getManagedLoopbackHost,
  isManagedLoopbackUnavailable,
  subscribeManagedLoopbackHost,
  subscribeManagedLoopbackUnavailable,
} from '../../runtime/managed/loopbackHost.ts'
import { sendManagedProjectCommand } from '../../remote/catalog/managedCommands.ts'
import { isManagedRootHost, refreshManagedRootCatalogSoon } from '../../remote/catalog/managedHost.ts'
import { currentWorkspaceId } from '../../remote/rows/activeWorkspace.ts'
import { commitManagedProjectRows } from '../../remote/rows/commitManagedRows.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { currentPlatform } from '../../runtime/values/platform.ts'
import { useAppStore } from '../../state/app/store.ts'
import { captureAnalyticsEvent } from '../../frame/telemetry/productAnalytics.ts'
import {
  directoryKindFor,
  parentFolderOf,
  projectLocationFromPath,
  type RuntimeChoice,
  runtimeKeyOfLocation,
} from '../locations.ts'
import { runtimeHomeLocation } from './homeLocations.ts'
import { pickFolder } from './pickFolder.ts'
import { chooseRemoteFolder } from './remoteProjects.ts'

/** Lets the user select a folder, and adds it as a project. Failures are shown as toasts. */
export async function addExistingProjectFolder(choice: RuntimeChoice = { kind: 'native' }): Promise<void> {
  // The system's dialog shows this machine's folders, which only a local host can open.
  if (!hasClientCapability('localBackend')) return chooseRemoteFolder()
  try {
    const dir = await pickFolder(startFolder(choice))
    if (dir) await createLocalProject({ mode: 'existing', choice, dir, name: '' })
  } catch (error) {
    showFailure(error)
  }
}

export type CreateLocalProjectRequest = {
  mode: 'scratch' | 'existing'
  choice: RuntimeChoice
  /** The existing folder, or the folder in which to create a new project. */
  dir: string
  name: string
}

export async function createLocalProject({
  mode,
  choice,
  dir,
  ...request
}: CreateLocalProjectRequest): Promise<void> {
  const name = request.name.trim()
  if (mode === 'existing') {
    const location = locationOf(dir)
    return registerLocalProject(location, name, parentFolderOf(dir, location.kind), mode)
  }
  if (keepsOwnCatalog()) {
    const kind = directoryKindFor(choice, currentPlatform())
    const { path } = await callHost('createProjectDirectory', { parent: dir, name, kind })
    return registerLocalProject(locationOf(path), name, dir, mode)
  }
  const parentLocation = locationOf(dir)
  rememberFolder(parentLocation, dir)
  // The host creates and adds the folder in a single command. So it knows that no stranger's files are in it,
  // and doesn't ask whether the user trusts them.
  await addManagedProject(
    { kind: 'create', parentPath: locationHostPath(parentLocation), name },
    parentLocation.kind,
    mode,
  )
}

/** The host runs a command with the same id only once, so a page that was reloaded can ask for its outcome. */
export type CloneRequest = { parentDir: string; name: string; source: CloneSource; commandId: string }

export async function cloneLocalProject({
  parentDir,
  source,
  commandId,
  ...request
}: CloneRequest): Promise<void> {
  const name = request.name.trim()
  const parentLocation = locationOf(parentDir)
  if (keepsOwnCatalog()) {
    const { path } = await callHost('cloneRepo', { parentLocation, name, source })
    return registerLocalProject(locationOf(path), name, parentDir, 'clone')
  }
  await whenConnected()
  rememberFolder(parentLocation, parentDir)
  // The host clones and adds the project in a single command, because this window may close before the clone
  // has finished.
  await addManagedProject(
    { kind: 'clone', parentPath: locationHostPath(parentLocation), name, source },
    parentLocation.kind,
    'clone',
    { commandId },
  )
}

/** Resolves once it is known whether this window reaches its host. That takes a moment after a reload. */
async function whenConnected(): Promise<void> {
  const isKnown = () => getManagedLoopbackHost() !== null || isManagedLoopbackUnavailable()
  if (isKnown()) return
  await new Promise<void>((resolve) => {
    const look = () => {
      if (!isKnown()) return
      for (const stop of stops) stop()
      resolve()
    }
    const stops = [subscribeManagedLoopbackHost(look), subscribeManagedLoopbackUnavailable(look)]
  })
}

/** Whether this window stores the list of projects itself, because no host stores it for the window. */
const keepsOwnCatalog = () => !isManagedRootHost() || isHostOriginatedApplication()

const rememberFolder = (location: ProjectLocation, folder: string) =>
  useSharedSettingsStore.getState().setLastUsedProjectDir(runtimeKeyOfLocation(location), folder)

type Origin = 'scratch' | 'existing' | 'clone'

async function registerLocalProject(
  location: ProjectLocation,
  name: string,
  folderToRemember: string,
  source: Origin,
): Promise<void> {
  rememberFolder(location, folderToRemember)
  if (keepsOwnCatalog()) {
    return startTransition(() =>
      showAdded(
        useAppStore.getState().addProjectWithResult(location, name, currentWorkspaceId()),
        location.kind,
        source,
      ),
    )
  }
  const path = locationHostPath(location)
  await addManagedProject({ kind: 'add-existing', path, ...(name && { name }) }, location.kind, source)
}

async function addManagedProject(
  command: Extract<ProjectCommand, { kind: 'add-existing' | 'create' | 'clone' }>,
  locationKind: ProjectLocation['kind'],
  source: Origin,
  options?: CommandOptions,
): Promise<void> {
  const workspaceId = currentWorkspaceId()
  const { project, created } = await sendManagedProjectCommand(
    { ...command, ...(workspaceId && { workspaceId }) },
    options,
  )
  refreshManagedRootCatalogSoon()
  if (!project) return
  startTransition(() => {
    commitManagedProjectRows([project])
    showAdded({ project, created }, locationKind, source)
  })
}

function showAdded(
  { project, created }: { project: Project; created?: boolean | undefined },
  locationKind: ProjectLocation['kind'],
  source: Origin,
): void {
  if (created === false) toast.info(t('project.locationConflict'))
  else captureAnalyticsEvent('project.added', { location_kind: locationKind, source })
  useAppStore.getState().openDraft(project.id)
}

async function startFolder(choice: RuntimeChoice): Promise<string | undefined> {
  const remembered =
    useSharedSettingsStore.getState().lastUsedProjectDirs[choice.kind === 'wsl' ? choice.distro : 'native']
  // The system chooses where the dialog opens if there is no home folder.
  return remembered || runtimeHomeLocation(choice).then(locationHostPath, () => undefined)
}

const locationOf = (path: string) => projectLocationFromPath(path, currentPlatform())
