/*
 * Puts the folder browser into a modal and reports the chosen folder. The browsing state comes
 * from `useFolderBrowser`, and its `choosablePath` decides both whether the confirm button is
 * enabled and what is selected. Cancelling, or closing the modal itself, calls only `onClose`.
 */
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { t } from '../../frame/text/t.ts'
import { useMachineLabel } from '../machines/useManageableMachines.ts'
import { FolderBrowserView } from './FolderBrowserView.tsx'
import { useFolderBrowser } from './useFolderBrowser.ts'

export type FolderPickerProps = {
  /**
   * Where browsing starts. If it is missing, the home folder is opened.
   */
  initialPath?: string | undefined
  onClose: () => void
  /** Called before `onClose`. */
  onSelect: (path: string) => void
}

export function MachineFolderPicker({
  connectionKey,
  ...picker
}: FolderPickerProps & { connectionKey: string }) {
  const title = t('Choose a folder on {machine}', { machine: useMachineLabel(connectionKey) })
  // The key remounts the picker for another machine, because the browser's current path is state
  // and would otherwise carry over.
  return <RemoteHostFolderPicker key={connectionKey} {...picker} desktopId={connectionKey} title={title} />
}

/** Shows the folders of a paired machine. Without `desktopId`, shows those of this computer. */
export function RemoteHostFolderPicker(props: FolderPickerProps & { desktopId?: string; title: string }) {
  const { desktopId, title, initialPath, onClose, onSelect } = props
  const browser = useFolderBrowser(desktopId, initialPath)
  const { choosablePath } = browser
  // The folder may still be loading at this point; its path is already known, so the choice
  // needn't wait for the listing.
  function choose() {
    if (choosablePath) onSelect(choosablePath)
    onClose()
  }
  const footer = (
    <>
      <Button variant="ghost" onPress={onClose}>
        {t('Cancel')}
      </Button>
      <Button isDisabled={!choosablePath} onPress={choose}>
        {t('Use this folder')}
      </Button>
    </>
  )
  return (
    <Modal isOpen onOpenChange={onClose} size="lg" title={title} footer={footer}>
      <FolderBrowserView browser={browser} className="h-96 max-h-[60vh]" />
    </Modal>
  )
}
