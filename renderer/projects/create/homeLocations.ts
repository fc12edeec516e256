import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { browseHostDirectory } from '../../remote/servers/serverActions.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { callHost } from '../../runtime/bridge.ts'
import { currentPlatform } from '../../runtime/values/platform.ts'
import {
  defaultWslParentFolder,
  projectLocationFromPath,
  remoteProjectLocation,
  type RuntimeChoice,
} from '../locations.ts'
import { findServer } from '../machines/machine.ts'

export async function remoteHomeLocation(connectionKey: string): Promise<ProjectLocation> {
  const { homePath } = await browseHostDirectory(connectionKey, '')
  const platform = findServer(remoteServers.getState().servers, connectionKey)?.platform
  return remoteProjectLocation(connectionKey, homePath, platform)
}

export async function runtimeHomeLocation(choice: RuntimeChoice): Promise<ProjectLocation> {
  if (choice.kind === 'native') return callHost('getHomeScopeLocation')
  return projectLocationFromPath(defaultWslParentFolder(choice.distro), currentPlatform())
}
