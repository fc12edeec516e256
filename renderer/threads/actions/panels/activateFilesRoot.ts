import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { type FilesRootContext, isSameFilesRoot } from '../../../state/files/filesRoot.ts'
import { hasUnsavedFileEditorChanges } from '../../../state/files/hasUnsavedFileEditorChanges.ts'
import { useFileEditorStore } from '../../../state/files/useFileEditorStore.ts'

/**
 * Opens a folder in the file editor. Returns false and warns the user if the editor has unsaved changes from
 * another folder, which would be lost.
 */
export function activateFilesRoot(root: FilesRootContext): boolean {
  const { rootContext, setRootContext, setOverlayMode } = useFileEditorStore.getState()
  if (rootContext && !isSameFilesRoot(rootContext, root) && hasUnsavedFileEditorChanges()) {
    toast.warning(
      t('The editor has unsaved changes in {name}. Save or discard them first.', {
        name: rootContext.rootLabel,
      }),
      { actionProps: { children: t('Show'), onPress: () => setOverlayMode('fullscreen') } },
    )
    return false
  }
  setRootContext(root)
  return true
}
