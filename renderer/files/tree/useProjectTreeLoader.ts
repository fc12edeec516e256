import { useEffect, useEffectEvent, useState } from 'react'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import { callHost } from '../../runtime/bridge.ts'
import { forgetProjectRootNames, loadProjectRootNames } from '../../sidebar/projectRootNamesStore.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { projectTreeRootKey, useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { type FolderSource, ProjectTreeLoader } from './ProjectTreeLoader.ts'

let windowLoader: ProjectTreeLoader | undefined
/**
 * The folder of the loaded tree. A project can move to another folder, and its tree must be reloaded then.
 */
let loadedFolder = ''

/** Returns the loader for this root folder, or undefined while the tree store contains another one. */
export function treeLoaderOf(root: FilesRootContext): ProjectTreeLoader | undefined {
  return useProjectTreeStore.getState().rootKey === rootKeyOf(root) ? windowLoader : undefined
}

export const rootKeyOf = ({ projectId, worktreePath }: FilesRootContext) =>
  projectTreeRootKey(projectId, worktreePath)

/**
 * Loads this root folder into the tree store while the view is visible. A hidden view never replaces the
 * folder that is loaded.
 */
export function useProjectTreeLoader(root: FilesRootContext, isVisible: boolean): void {
  const rootKey = rootKeyOf(root)
  const folder = projectLocationPath(root.projectLocation)
  const [owner] = useState(() => ({}))
  const createLoader = useEffectEvent(
    () => new ProjectTreeLoader(folderSourceOf(root), useFileEditorStore.getState().refreshToken),
  )

  useEffect(() => {
    if (!isVisible && useProjectTreeStore.getState().rootKey !== rootKey) return
    useProjectTreeStore.getState().resetForRoot(rootKey)
    const isCurrent = windowLoader?.generation === useProjectTreeStore.getState().generation
    if (!windowLoader || !isCurrent || windowLoader.disposed || loadedFolder !== folder) {
      windowLoader?.dispose()
      windowLoader = createLoader()
      loadedFolder = folder
    }
    const loader = windowLoader
    const update = () => loader.update(owner, useFileEditorStore.getState().refreshToken, isVisible)
    update()
    const stopWatching = useFileEditorStore.subscribe(
      (now, before) => now.refreshToken !== before.refreshToken && update(),
    )
    return () => {
      stopWatching()
      loader.release(owner)
    }
  }, [rootKey, folder, isVisible, owner])
}

function folderSourceOf({ projectLocation }: FilesRootContext): FolderSource {
  return {
    // For the root folder, also store the names of its entries, because they are used to find paths in
    // conversations.
    list: async (directoryPath) =>
      directoryPath === ''
        ? loadProjectRootNames(projectLocation, () => true)
        : (await callHost('listProjectTree', { projectLocation, directoryPath })).entries,
    forgetRequests: () => forgetProjectRootNames(projectLocation),
  }
}
