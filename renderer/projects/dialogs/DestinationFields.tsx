import { type ReactNode, useState } from 'react'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { pickFolder } from '../create/pickFolder.ts'
import { validateProjectName } from '../create/projectNames.ts'
import { ProjectRuntimePicker } from '../machines/ProjectRuntimePicker.tsx'
import { useManageableMachines } from '../machines/useManageableMachines.ts'
import { FolderField } from './FolderField.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { MachineFolderPicker } from './MachineFolderPicker.tsx'
import type { ProjectDestination } from './useProjectDestination.ts'

type Props = {
  destination: ProjectDestination
  /**
   * The text of the folder field, for example the path of the new folder. By default, the field shows the
   * parent folder.
   */
  preview?: string | undefined
  /** The project's name as the user typed it. An empty name isn't shown as an error. */
  name: string
  submitError: string | undefined
  /** The field for the name. */
  children: ReactNode
}

/** The fields for the machine, name and folder of a new project, with their errors. */
export function DestinationFields({ destination, preview, name, submitError, children }: Props) {
  const { runtimeKey, machineKey, distros, folder, folderError, setFolder } = destination
  const machines = useManageableMachines()
  const [isBrowsing, setBrowsing] = useState(false)
  const nameError = name.trim() ? validateProjectName(name) : undefined
  function changeFolder() {
    if (machineKey) return setBrowsing(true)
    pickFolder(folder).then((path) => path && setFolder(path), showFailure)
  }
  return (
    <>
      {(distros.length > 0 || machines.length > 0 || machineKey) && (
        <ProjectRuntimePicker
          runtimeKey={runtimeKey}
          onChange={destination.setRuntimeKey}
          distros={distros}
          machines={machines}
        />
      )}
      {children}
      <FolderField label={t('Location')} path={preview ?? folder} onPress={changeFolder} />
      <FormError text={nameError ?? submitError ?? (folder ? folderError : undefined)} />
      {isBrowsing && machineKey && (
        <MachineFolderPicker
          connectionKey={machineKey}
          initialPath={folder}
          onSelect={setFolder}
          onClose={() => setBrowsing(false)}
        />
      )}
    </>
  )
}
