import type { editor } from 'monaco-editor/editor'
import { useEffect, useState } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { bufferAt } from '../../state/files/editorSession.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { isOnThisHost } from '../../threads/actions/worktrees/isOnThisHost.ts'
import { onFileSaved } from '../editor/saveOpenFile.ts'
import { LspSessionManager } from './LspSessionManager.ts'
import { registerLspProviders } from './registerLspProviders.ts'

const sessions = new LspSessionManager(registerLspProviders)
// Stop the servers when this window closes, because the host may keep running for days.
addEventListener('pagehide', () => sessions.stopAll())

/** Connects the current file to its language server, if the user has turned language servers on. */
export function useLanguageServer(
  root: FilesRootContext,
  shown: { model: editor.ITextModel; path: string } | undefined,
): void {
  const { projectId, projectLocation } = root
  const [restarts, setRestarts] = useState(0)
  const isOn =
    useSharedSettingsStore((settings) => settings.editorLspEnabled) &&
    isOnThisHost(root) &&
    !isHomeProjectId(projectId)

  // Each worktree of a project is a separate folder, and needs its own language servers.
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
    const { model, path } = shown
    let isWanted = true
    void sessions.ensureServer(projectId, projectLocation, path).then((session) => {
      if (isWanted && !model.isDisposed()) session?.bindModel(model, path)
      const held = isWanted ? sessions.takeHeldPrograms(projectId, path) : []
      if (held.length > 0)
        offerPrograms(projectLocation, () => {
          sessions.stopServer(projectId, path)
          setRestarts((count) => count + 1)
        })
    })
    return () => void (isWanted = false)
  }, [isOn, projectId, projectLocation, shown, restarts])
}

/**
 * Offers to let the language server run programs that come with the project. Uses a toast, because the user has
 * only opened a file and shouldn't be interrupted.
 */
function offerPrograms(projectLocation: ProjectLocation, onAllowed: () => void): void {
  // The host refuses this call until the user trusts the project's files, so it asks them.
  const review = () => callHost('requireTrustedFolder', { projectLocation }).then(onAllowed)
  toast.info(t('This project comes with programs that improve language support.'), {
    timeout: 10_000,
    actionProps: { children: t('Review'), onPress: () => void review().catch(showFailure) },
  })
}
