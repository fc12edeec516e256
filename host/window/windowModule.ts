/*
 * Connects procedure names to the functions that do the work for a desktop window: stored window
 * state, shortcuts, local files, project icons and new project folders. The handlers mostly unpack
 * the payload and pass it on, turning a project location into a host path where needed. They share
 * the host's store and data folder, which the closure holds, and keep no state of their own.
 */
import { mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { nativeLocation } from '../catalog/nativeLocation.ts'
import { fileError } from '../files/fileError.ts'
import { requireFolder, requireFullPath } from '../files/hostPath.ts'
import { requireReachableFolder } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { findWindowsShells } from '../terminals/windowsShells.ts'
import { readKeybindings, writeKeybindings } from './keybindingsFile.ts'
import { readLocalFile, readLocalImage } from './localFiles.ts'
import { detectProjectIcon, listProjectIconFiles } from './projectIcons.ts'

/** Procedures for this machine's desktop windows. They have no routes, so paired clients can't call them. */
export function createWindowModule({ store, dataDir }: HostContext): HostModule {
  const keybindingsPath = join(dataDir, 'keybindings.json')
  /**
   * Adds a prefix to the names of the values that a window stores, so that they can't overwrite the host's
   * own values.
   */
  const stateName = (key: string) => `window-state:${key}`
  // `dbGetState` uses `||`, so an empty stored value reads as null, just like a missing one.
  // `listProjectIconFiles` also passes on the call's signal, because it lists the project's files
  // and not just a few folders.
  return {
    procedures: [
      procedure('dbGetState', (key) => readHostValue<string>(store, stateName(key)) || null),
      procedure('dbSetState', ({ key, value }) => writeHostValue(store, stateName(key), value)),
      procedure('getKeybindings', () => readKeybindings(keybindingsPath)),
      procedure('setKeybindings', (file) => writeKeybindings(keybindingsPath, file)),
      procedure('getAvailableWindowsShells', () => findWindowsShells()),
      procedure('getHomeScopeLocation', () => nativeLocation(homedir())),
      procedure('readLocalImageFile', ({ url }) => readLocalImage(url)),
      procedure('readClientDraftFile', ({ url }) => readLocalFile(url)),
      procedure('detectProjectIcon', ({ projectLocation }) =>
        detectProjectIcon(locationHostPath(projectLocation)),
      ),
      procedure('listProjectIconFiles', ({ projectLocation }, { signal }) =>
        listProjectIconFiles(locationHostPath(projectLocation), signal),
      ),
      procedure('createProjectDirectory', ({ parent, name }) => createProjectDirectory(parent, name)),
    ],
  }
}

async function createProjectDirectory(parent: string, name: string): Promise<{ path: string }> {
  // `basename('../out')` is `out`, which differs from the name and is refused. `.` and `..` are
  // their own base names, so they need separate checks.
  if (name !== basename(name) || name === '.' || name === '..') {
    throw new HostError(422, 'invalid_name', `"${name}" is not a valid name for a folder.`)
  }
  // The checks of the parent come first, so nothing is created if one of them fails.
  await requireReachableFolder(requireFullPath(parent))
  const path = join(requireFolder(parent), name)
  // Without the `recursive` option, `mkdir` fails with `EEXIST` for an existing folder instead of
  // silently returning it as new.
  await mkdir(path).catch((error: unknown) => Promise.reject(fileError(error, path)))
  return { path }
}
