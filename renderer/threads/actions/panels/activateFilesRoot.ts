import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { type FilesRootContext, isSameFilesRoot } from '../../../state/files/filesRoot.ts'
import { hasUnsavedFileEditorChanges } from '../../../state/files/hasUnsavedFileEditorChanges.ts'
import { useFileEditorStore } from '../../../state/files/useFileEditorStore.ts'

/**
 * Points the file editor at a folder. False when it holds unsaved text from another one, which would be lost; the user
 * is told so.
 */
export function activateFilesRoot(root: FilesRootContext): boolean {
  const { rootContext, setRootContext, setOverlayMode } = useFileEditorStore.getState()
  if (rootContext && !isSameFilesRoot(rootContext, root) && hasUnsavedFileEditorChanges()) {
    toast.warning(
      t('The editor holds unsaved changes in {name}. Save or discard them first.', {
        name: rootContext.rootLabel,
      }),
      { actionProps: { children: t('Show'), onPress: () => setOverlayMode('fullscreen') } },
    )
    return false
  }
  setRootContext(root)
  return true
}
