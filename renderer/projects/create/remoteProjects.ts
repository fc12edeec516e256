import { startTransition } from 'react'
import type { ProjectCommand } from '../../contracts/records/projects/projectCommand.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { runProjectCommand, setRemoteProjectSynced } from '../../remote/servers/serverActions.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { CommandOptions } from '../../runtime/client/threads.ts'
import { remoteProjectId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { canManageProjects } from '../machines/useManageableMachines.ts'
import type { CloneRequest } from './localProjects.ts'

const PROJECT_APPEAR_TIMEOUT_MS = 5000

/**
 * Opens the folder picker for the machine that the user has selected, or for another one if that is offline.
 */
export function chooseRemoteFolder(): void {
  const { servers, runtime, chosenDesktopId } = remoteServers.getState()
  const allowed = servers.filter(canManageProjects).map(remoteServerConnectionKey)
  const online = allowed.filter((key) => runtime[key]?.status === 'online')
  const key = online.find((candidate) => candidate === chosenDesktopId) ?? online[0]
  if (key) usePanelStore.getState().openRemoteFolderPicker(key)
  else
    toast.warning(
      t(
        servers.length > 0 && allowed.length === 0
          ? "This pairing isn't allowed to add projects."
          : 'Connect to the host to add projects.',
      ),
    )
}

/** Adds a folder on a paired host as a project. Failures are shown as toasts. */
export async function addExistingRemoteProject(connectionKey: string, path: string): Promise<void> {
  try {
    await addRemoteProject(connectionKey, { kind: 'add-existing', path })
  } catch (error) {
    showFailure(error)
  }
}

export function createRemoteProject(connectionKey: string, parentPath: string, name: string): Promise<void> {
  return addRemoteProject(connectionKey, { kind: 'create', parentPath, name: name.trim() })
}

export function cloneRemoteProject({
  connectionKey,
  parentDir,
  name,
  source,
  commandId,
}: CloneRequest & { connectionKey: string }): Promise<void> {
  const command = { kind: 'clone', parentPath: parentDir, name: name.trim(), source } as const
  return addRemoteProject(connectionKey, command, { commandId })
}

async function addRemoteProject(
  connectionKey: string,
  command: ProjectCommand,
  options?: CommandOptions,
): Promise<void> {
  const { project, created } = await runProjectCommand(connectionKey, command, options)
  if (!project) return
  // Show the project, because the user may have hidden it on this client before.
  setRemoteProjectSynced(connectionKey, project.id, true)
  if (created === false) toast.info(t('project.locationConflict'))
  openDraftWhenProjectListed(remoteProjectId(connectionKey, project.id))
}

function openDraftWhenProjectListed(projectId: string): void {
  const stopWatching = useAppStore.subscribe(openIfListed)
  const timer = setTimeout(stopWatching, PROJECT_APPEAR_TIMEOUT_MS)
  openIfListed()

  function openIfListed() {
    const { projects, openDraft } = useAppStore.getState()
    if (!projects.some(({ id }) => id === projectId)) return
    stopWatching()
    clearTimeout(timer)
    startTransition(() => openDraft(projectId))
  }
}
