/*
 * Works out the project and folder whose files the palette searches, by trying three sources in
 * order. The root of the file editor comes first, then the root of the files panel, and last the
 * project and thread that `resolveCommandTarget` returns. `origin` decides whether the first two
 * apply, so the same stores can give different folders depending on where the focus was.
 */
import { useShallow } from 'zustand/react/shallow'
import type { Project } from '../../contracts/records/projects/project.ts'
import { isInCodeEditor } from '../commands/focusTargets.ts'
import { useAppStore } from '../../state/app/store.ts'
import { resolveFilesRootContext } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { resolveCommandTarget } from '../commands/resolveCommandTarget.ts'

export type PaletteFileScope = {
  project: Project | undefined
  worktreePath: string | undefined
  worktreeBranch: string | undefined
}

/**
 * Returns the folder in which the command palette searches for files: that of the code editor or file tree
 * that had the focus before, or else that of the open thread or project.
 */
export function usePaletteFileScope(origin: Element | null): PaletteFileScope {
  const panelContext = usePanelStore((panels) => panels.filesPanelContext)
  // In overlay mode, the editor's root is used wherever the focus was. Otherwise `origin` must
  // still be in the document, so an editor element that has since been removed doesn't count.
  const editorRoot = useFileEditorStore(({ overlayMode, rootContext }) =>
    overlayMode || (origin?.isConnected && isInCodeEditor(origin)) ? rootContext : null,
  )
  const isFromTree = Boolean(origin?.closest('[data-quorvane-find-scope="tree"]'))
  return useAppStore(
    useShallow(({ projects }) => {
      const { project, thread } = resolveCommandTarget()
      // With the focus in a chat and a project at hand, `root` is null and the thread's folder is
      // used. Without a project, the files panel is the fallback even if the focus wasn't in its
      // tree.
      const root =
        editorRoot ?? (isFromTree || !project ? resolveFilesRootContext(panelContext, projects) : null)
      // A root without a worktree path gives undefined here, not the thread's path, because the
      // root may belong to another project.
      const worktreePath = (root ?? thread)?.worktreePath ?? undefined
      // This object is new on each run, so `useShallow` is needed to avoid a render after every
      // store change. The branch is known only from the thread, so it is left out if another
      // folder is searched.
      return {
        project: root ? projects.find(({ id }) => id === root.projectId) : project,
        worktreePath,
        worktreeBranch:
          (worktreePath && worktreePath === thread?.worktreePath && thread.worktreeBranch) || undefined,
      }
    }),
  )
}
