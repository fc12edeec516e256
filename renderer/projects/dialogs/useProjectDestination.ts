import { useMemo } from 'react'
import { locationHostPath } from '../../contracts/records/projects/location.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { remoteHomeLocation, runtimeHomeLocation } from '../create/homeLocations.ts'
import { validateParentFolder } from '../create/projectNames.ts'
import { useListedWslDistros } from '../machines/useListedWslDistros.ts'
import { typedDestination } from './typedProject.ts'
import { connectionKeyOfRuntimeKey, type RuntimeKey, runtimeChoiceOfKey } from '../machines/runtimeKey.ts'

export type ProjectDestination = ReturnType<typeof useProjectDestination>

/**
 * Manages where a dialog creates a new project: on this system, in a WSL distribution or on a paired machine,
 * and in which folder there.
 */
export function useProjectDestination(dialog: 'clone' | 'create', onEdit: () => void) {
  const [{ runtimeKey, picked }, setChosen] = typedDestination.useTyped(dialog, {
    runtimeKey: 'native',
    picked: '',
  })
  const machineKey = connectionKeyOfRuntimeKey(runtimeKey)
  const choice = runtimeChoiceOfKey(runtimeKey)
  const readHome = useMemo(() => homeReader(runtimeKey), [runtimeKey])
  const home = useLoaded(runtimeKey, readHome).value
  const remembered = useSharedSettingsStore(({ lastUsedProjectDirs }) => lastUsedProjectDirs[runtimeKey])
  const folder = picked || remembered || (home ? locationHostPath(home) : '')
  const machineFolderError = folder ? undefined : t('Choose a folder…')
  return {
    runtimeKey,
    machineKey,
    choice,
    distros: useListedWslDistros(),
    /**
     * Returns the location of the home folder on the selected machine or WSL distribution. Requests contain
     * it, because it determines where they are carried out.
     */
    readHome,
    folder,
    folderError: machineKey ? machineFolderError : validateParentFolder(folder, choice),
    setRuntimeKey(key: RuntimeKey) {
      if (key === runtimeKey) return
      setChosen({ runtimeKey: key, picked: '' })
      onEdit()
    },
    setFolder(path: string) {
      setChosen({ runtimeKey, picked: path })
      onEdit()
    },
  }
}

/** Returns a function that loads the home folder on its first call, and again only if that failed. */
function homeReader(runtimeKey: RuntimeKey) {
  const machineKey = connectionKeyOfRuntimeKey(runtimeKey)
  let reading: ReturnType<typeof runtimeHomeLocation> | undefined
  return () => {
    reading ??= machineKey
      ? remoteHomeLocation(machineKey)
      : runtimeHomeLocation(runtimeChoiceOfKey(runtimeKey))
    reading.catch(() => (reading = undefined))
    return reading
  }
}
