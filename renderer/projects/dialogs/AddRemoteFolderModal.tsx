import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { addExistingRemoteProject } from '../create/remoteProjects.ts'
import { MachineFolderPicker } from './MachineFolderPicker.tsx'

export function AddRemoteFolderModal() {
  const connectionKey = usePanelStore((panels) => panels.remoteFolderPickerConnectionKey)
  const close = usePanelStore((panels) => panels.closeRemoteFolderPicker)
  if (!connectionKey) return null
  return (
    <MachineFolderPicker
      connectionKey={connectionKey}
      onClose={close}
      onSelect={(path) => void addExistingRemoteProject(connectionKey, path)}
    />
  )
}
