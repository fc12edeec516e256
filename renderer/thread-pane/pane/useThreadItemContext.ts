import { useMemo } from 'react'
import { getProviderTranscriptHooks, homeDirOf } from '../../agents/transcript/providerTranscriptHooks.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useProjectRootNames } from '../../sidebar/projectRootNamesStore.ts'
import { makeFilesRootContext } from '../../state/files/filesRoot.ts'
import { useProject } from '../../state/selectors/records.ts'
import type { ItemContext } from '../../timeline/ItemMarkdownContext.ts'
import { useItemImageContext } from '../../timeline/useItemImageContext.ts'
import { createChatPaneFileActions } from './createChatPaneFileActions.ts'

/**
 * Returns the data about a thread that the rows of its conversation need. Returns the same object until any
 * of that changes, so that the rows don't re-render.
 */
export function useThreadItemContext(
  thread: Thread,
  onOpenProjectRelativePath?: (path: string, lineNumber?: number) => void,
): ItemContext {
  const { id: threadId, agentKind, worktreePath, worktreeBranch: branch, remoteServerId } = thread
  const sessionId = thread.sessionRef?.providerSessionId
  const project = useProject(thread.projectId)
  const root = useMemo(
    () => project && makeFilesRootContext(project, worktreePath, branch),
    [project, worktreePath, branch],
  )
  const projectRootNames = useProjectRootNames(root?.projectLocation)
  const images = useItemImageContext(thread, root?.projectLocation)

  const files = useMemo(() => {
    if (!project || !root) return {}
    return createChatPaneFileActions({
      project,
      targetContext: root,
      worktreePath,
      branch,
      projectRootNames,
      onOpenProjectRelativePath,
      canShowProjectEntryInExplorer: !remoteServerId && !isRemoteHttpWebsocketTransport(),
    })
  }, [project, root, worktreePath, branch, projectRootNames, onOpenProjectRelativePath, remoteServerId])

  return useMemo(() => {
    const { resolveMarkdownImageRoots, ...textHooks } = getProviderTranscriptHooks(agentKind) ?? {}
    const mediaLocation = root?.projectLocation
    const markdownImageRoots =
      mediaLocation &&
      resolveMarkdownImageRoots?.({
        projectLocation: mediaLocation,
        sessionId,
        homeDir: homeDirOf({ remoteServerId }),
      })
    return { threadId, mediaLocation, markdownImageRoots, ...textHooks, ...images, ...files }
  }, [threadId, agentKind, sessionId, remoteServerId, root, images, files])
}
