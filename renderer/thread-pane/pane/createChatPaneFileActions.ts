import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { isHomeProjectId, type Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { rootKeyOf, treeLoaderOf } from '../../files/tree/useProjectTreeLoader.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost, isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import { isChatSidebarSurface } from '../../runtime/hostObjects.ts'
import { type FilesRootContext, isSameFilesRoot } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { openProjectFileInEditor } from '../../threads/actions/panels/openProjectFileInEditor.ts'
import type { ChatPaneFileActions } from '../../timeline/ItemMarkdownContext.ts'
import { toHomeProjectFilePath, toProjectRelativePath } from '../../timeline/chatPaths.ts'

type Inputs = {
  project: Project
  targetContext: FilesRootContext
  worktreePath?: string | null
  branch?: string | null
  projectRootNames?: ReadonlySet<string>
  onOpenProjectRelativePath?: (path: string, lineNumber?: number) => void
  onRevealProjectFolderInTree?: (path: string) => void
  canShowProjectEntryInExplorer?: boolean
}

/** Creates the actions for the file paths in a thread's conversation. */
export function createChatPaneFileActions(inputs: Inputs): ChatPaneFileActions {
  const { project, targetContext, projectRootNames, onOpenProjectRelativePath } = inputs
  const { projectLocation } = targetContext
  const isHome = isHomeProjectId(project.id)
  const relative = (path: string) => toProjectRelativePath(path, projectLocation)

  const openProjectRelativePath: ChatPaneFileActions['openProjectRelativePath'] = async (given, line) => {
    const path = isHome
      ? toHomeProjectFilePath(given, projectLocation)
      : await resolveBareBasename(relative(given), projectLocation, projectRootNames)
    if (onOpenProjectRelativePath)
      onOpenProjectRelativePath(path, typeof line === 'object' ? line.lineNumber : line)
    else await openProjectFileInEditor(project, inputs.worktreePath, inputs.branch, path, line)
  }
  if (isHome) return project.remoteServerId && !onOpenProjectRelativePath ? {} : { openProjectRelativePath }
  // The chat sidebar can't open files, but needs to know where they are to shorten their paths and to revert
  // changes.
  if (isChatSidebarSurface()) return { projectLocation, projectRootNames }

  function showProjectEntryInExplorer(path: string): void {
    callHost('revealProjectEntry', { projectLocation, path: relative(path) }).catch(showFailure)
  }
  const reveal = inputs.onRevealProjectFolderInTree ?? ((path: string) => revealFolder(targetContext, path))
  return {
    projectLocation,
    projectRootNames,
    openProjectRelativePath,
    ...(!isSideChatOrThreadWindow() && { revealProjectFolderInTree: (path) => reveal(relative(path)) }),
    ...(inputs.canShowProjectEntryInExplorer !== false && { showProjectEntryInExplorer }),
  }
}

/** Finds the file that a name without a folder refers to. */
export async function resolveBareBasename(
  name: string,
  projectLocation: ProjectLocation,
  rootNames?: ReadonlySet<string>,
): Promise<string> {
  if (/[/\\]/.test(name) || rootNames?.has(name)) return name
  const { entries } = await callHost('searchProjectFiles', { projectLocation, query: name, limit: 5 })
  const file = entries.find(
    (entry) => entry.type === 'file' && entry.name.toLowerCase() === name.toLowerCase(),
  )
  if (!file) throw new Error(t('File not found: {name}', { name }))
  return file.path
}

function revealFolder(root: FilesRootContext, path: string): void {
  openFilesPanel(root.projectId, root.worktreePath)
  // If the editor has unsaved text, the file panel stays in the folder that it showed before. Don't change
  // that folder's tree.
  if (!isSameFilesRoot(useFileEditorStore.getState().rootContext, root)) return
  const tree = useProjectTreeStore.getState()
  const names = path.split('/').filter(Boolean)
  const folders = ['', ...names.map((_, index) => names.slice(0, index + 1).join('/'))]
  // Set the folder of the file tree now. Otherwise, the file panel would do that when it opens, and collapse
  // the folders that are expanded here.
  tree.resetForRoot(rootKeyOf(root))
  tree.expandMany(folders)
  tree.setWantedPath(folders.at(-1) || null)
  void treeLoaderOf(root)?.load(folders)
}
