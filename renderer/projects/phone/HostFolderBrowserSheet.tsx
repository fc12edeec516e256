/*
 * Shows the folders of a paired host in a sheet and hands the chosen path to the caller.
 * `useFolderBrowser` holds the position, and the view and the button both work from it.
 */
import { Button } from '../../frame/controls/Button.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../frame/text/t.ts'
import { FolderBrowserView } from '../dialogs/FolderBrowserView.tsx'
import type { FolderPickerProps } from '../dialogs/MachineFolderPicker.tsx'
import { useFolderBrowser } from '../dialogs/useFolderBrowser.ts'

export function HostFolderBrowserSheet(props: FolderPickerProps & { desktopId: string; title: string }) {
  const { desktopId, title, initialPath, onClose, onSelect } = props
  const browser = useFolderBrowser(desktopId, initialPath)
  const { choosablePath } = browser
  function choose() {
    // The path is handed over before closing, as the caller may unmount this sheet in `onClose`.
    // Without a choosable path, the button is disabled.
    if (choosablePath) onSelect(choosablePath)
    onClose()
  }
  return (
    <MobileSheet label={title} onClose={onClose}>
      <div className="m-sheet-head">{title}</div>
      <FolderBrowserView browser={browser} className="h-[60vh] grow px-4" />
      <div className="px-4 pt-3">
        <Button fullWidth size="lg" isDisabled={!choosablePath} onPress={choose}>
          {t('Use this folder')}
        </Button>
      </div>
    </MobileSheet>
  )
}
