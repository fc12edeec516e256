import { useEffect, useEffectEvent, useState } from 'react'
import { callHost } from '../../runtime/bridge.ts'
import { forgetProjectRootNames, loadProjectRootNames } from '../../sidebar/projectRootNamesStore.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { projectTreeRootKey, useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { type FolderSource, ProjectTreeLoader } from './ProjectTreeLoader.ts'

let windowLoader: ProjectTreeLoader | undefined

/** None while the tree store holds another root. */
export function treeLoaderOf(root: FilesRootContext): ProjectTreeLoader | undefined {
  return useProjectTreeStore.getState().rootKey === rootKeyOf(root) ? windowLoader : undefined
}

export const rootKeyOf = ({ projectId, worktreePath }: FilesRootContext) =>
  projectTreeRootKey(projectId, worktreePath)

/** Keeps the tree store on this root while the view is visible. A hidden view never takes it from another. */
export function useProjectTreeLoader(root: FilesRootContext, isVisible: boolean): void {
  const rootKey = rootKeyOf(root)
  const [owner] = useState(() => ({}))
  const createLoader = useEffectEvent(
    () => new ProjectTreeLoader(folderSourceOf(root), useFileEditorStore.getState().refreshToken),
  )

  useEffect(() => {
    if (!isVisible && useProjectTreeStore.getState().rootKey !== rootKey) return
    useProjectTreeStore.getState().resetForRoot(rootKey)
    if (windowLoader?.generation !== useProjectTreeStore.getState().generation || windowLoader.disposed) {
      windowLoader?.dispose()
      windowLoader = createLoader()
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
  }, [rootKey, isVisible, owner])
}

function folderSourceOf({ projectLocation }: FilesRootContext): FolderSource {
  return {
    // Paths in conversations are told by the names at the root, and stay true this way.
    list: async (directoryPath) =>
      directoryPath === ''
        ? loadProjectRootNames(projectLocation, () => true)
        : (await callHost('listProjectTree', { projectLocation, directoryPath })).entries,
    forgetRequests: () => forgetProjectRootNames(projectLocation),
  }
}
