import { use, useCallback } from 'react'
import { showFailure } from '../frame/toast/showFailure.ts'
import { PanelVisibleContext } from '../shell/chrome/panelContexts.ts'
import { useFileEditorStore } from '../state/files/useFileEditorStore.ts'
import { activateFilesRoot } from '../threads/actions/panels/activateFilesRoot.ts'
import { ProjectTreeView, type ProjectTreeViewProps } from './tree/ProjectTreeView.tsx'
import { makeRoomForFile } from './makeRoomForFile.ts'

/** The file tree in a panel. Its files open as preview tabs in the editor. */
export function FilesPanelContent(props: Omit<ProjectTreeViewProps, 'onSelectFile' | 'onPinFile'>) {
  const { rootContext, compact, visible = true, compactActionsVisible = true } = props
  const isVisible = use(PanelVisibleContext) && visible && (!compact || compactActionsVisible)
  const isCovered = useFileEditorStore((state) => state.overlayMode === 'fullscreen')
  const pinTab = useFileEditorStore((state) => state.pinTab)
  const openFile = useCallback(
    (path: string) => {
      if (!activateFilesRoot(rootContext)) return
      useFileEditorStore
        .getState()
        .openFile(path, compact ? 'fullscreen' : 'modal', true)
        .then(makeRoomForFile)
        .catch(showFailure)
    },
    [rootContext, compact],
  )
  if (isCovered) return null
  return (
    <ProjectTreeView
      {...props}
      visible={isVisible}
      compactActionsVisible={compactActionsVisible}
      onSelectFile={openFile}
      onPinFile={pinTab}
    />
  )
}
