import { useEffect, useEffectEvent, useState } from 'react'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import { callHost } from '../../runtime/bridge.ts'
import { forgetProjectRootNames, loadProjectRootNames } from '../../sidebar/projectRootNamesStore.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { projectTreeRootKey, useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { type FolderSource, ProjectTreeLoader } from './ProjectTreeLoader.ts'

let windowLoader: ProjectTreeLoader | undefined
/** A project may move to another one, with its tree. */
let loadedFolder = ''

/** None while the tree store holds another root. */
export function treeLoaderOf(root: FilesRootContext): ProjectTreeLoader | undefined {
  return useProjectTreeStore.getState().rootKey === rootKeyOf(root) ? windowLoader : undefined
}

export const rootKeyOf = ({ projectId, worktreePath }: FilesRootContext) =>
  projectTreeRootKey(projectId, worktreePath)

/** Keeps the tree store on this root while the view is visible. A hidden view never takes it from another. */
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
    // Paths in conversations are told by the names at the root, and stay true this way.
    list: async (directoryPath) =>
      directoryPath === ''
        ? loadProjectRootNames(projectLocation, () => true)
        : (await callHost('listProjectTree', { projectLocation, directoryPath })).entries,
    forgetRequests: () => forgetProjectRootNames(projectLocation),
  }
}
