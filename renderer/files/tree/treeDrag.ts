import type { DragEvent } from 'react'
import { COMPOSER_FILE_DRAG_TYPE, composerFileDrag, type FileRoot } from '../../composer/composerFileDrag.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import type { ProjectTreeActions, TreeTarget } from './projectTreeActions.ts'

const TREE_DRAG_TYPE = 'application/quorvane-project-tree'

/**
 * The entry that is being dragged in this window. The data of the drag event may come from another window
 * with another project.
 */
let dragged: { path: string; generation: number } | undefined

export function dragSourceProps({ path, type }: TreeTarget, root: FileRoot) {
  return {
    draggable: true,
    onDragStart({ dataTransfer }: DragEvent) {
      dragged = { path, generation: useProjectTreeStore.getState().generation }
      dataTransfer.setData(TREE_DRAG_TYPE, JSON.stringify({ path, type }))
      if (type !== 'directory')
        dataTransfer.setData(COMPOSER_FILE_DRAG_TYPE, composerFileDrag({ path, type }, root))
      dataTransfer.effectAllowed = type === 'directory' ? 'move' : 'copyMove'
    },
    /**
     * Ignores drops on the dragged row itself. Otherwise, a drag of a few pixels would count as a drop on the
     * folder around it.
     */
    onDragOver(event: DragEvent) {
      if (dragged?.path === path) event.stopPropagation()
    },
    onDragEnd() {
      dragged = undefined
      useProjectTreeStore.getState().setDropTargetPath(null)
    },
  }
}

export function dropTargetProps(folderPath: string, moveEntry: ProjectTreeActions['moveEntry']) {
  const tree = useProjectTreeStore.getState
  function take(event: DragEvent): string | undefined {
    if (dragged?.generation !== tree().generation || !event.dataTransfer.types.includes(TREE_DRAG_TYPE))
      return undefined
    event.preventDefault()
    event.stopPropagation()
    return dragged.path
  }
  return {
    onDragOver(event: DragEvent) {
      if (take(event)) tree().setDropTargetPath(folderPath)
    },
    onDragLeave() {
      if (tree().dropTargetPath === folderPath) tree().setDropTargetPath(null)
    },
    onDrop(event: DragEvent) {
      const path = take(event)
      tree().setDropTargetPath(null)
      if (path) moveEntry(path, folderPath).catch(showFailure)
    },
  }
}
