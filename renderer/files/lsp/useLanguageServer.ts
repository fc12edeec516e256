import type { editor } from 'monaco-editor/editor'
import { useEffect } from 'react'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { bufferAt } from '../../state/files/editorSession.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { isOnThisHost } from '../../threads/actions/worktrees/isOnThisHost.ts'
import { onFileSaved } from '../editor/saveOpenFile.ts'
import { LspSessionManager } from './LspSessionManager.ts'
import { registerLspProviders } from './registerLspProviders.ts'

const sessions = new LspSessionManager(registerLspProviders)
// The host may go on for days without this window.
addEventListener('pagehide', () => sessions.stopAll())

/** Gives the file in sight its language server, where the user has switched those on. */
export function useLanguageServer(
  root: FilesRootContext,
  shown: { model: editor.ITextModel; path: string } | undefined,
): void {
  const { projectId, projectLocation } = root
  const isOn =
    useSharedSettingsStore((settings) => settings.editorLspEnabled) &&
    isOnThisHost(root) &&
    !isHomeProjectId(projectId)

  // Another worktree of the project is another folder, and needs servers of its own.
  useEffect(() => {
    if (!isOn) return
    const release = sessions.retainProject(root.projectId)
    const stopListening = onFileSaved((path) => {
      const buffer = bufferAt(useFileEditorStore.getState().buffers, path)
      if (buffer) sessions.getSession(root.projectId, path)?.didSave(path, buffer.savedContent)
    })
    return () => {
      stopListening()
      release()
    }
  }, [isOn, root])

  useEffect(() => {
    if (!isOn || !shown) return
    let isWanted = true
    void sessions.ensureServer(projectId, projectLocation, shown.path).then((session) => {
      if (isWanted && !shown.model.isDisposed()) session?.bindModel(shown.model, shown.path)
    })
    return () => void (isWanted = false)
  }, [isOn, projectId, projectLocation, shown])
}
