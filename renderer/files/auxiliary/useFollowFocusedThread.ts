import { useEffect, useRef } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { isFolderThere, syncRightPanelToFocusedThread } from '../../state/panels/followFocusedThread.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectFocusedProjectId } from '../../state/selectors/panes.ts'
import type { AuxiliaryPanelState } from './useAuxiliaryPanelState.ts'

/**
 * Switches the visible tab to the folder of the focused thread or draft, unless the user has just selected
 * another folder.
 */
export function useFollowFocusedThread(
  visible: boolean,
  { activeTab, thread, gitContext, filesRoot, deviceThread }: AuxiliaryPanelState,
): void {
  const followsThread = usePanelStore((state) => state.rightPanelFollowsThread)
  const { id, worktreePath } = thread ?? {}
  const projectId = useAppStore(selectFocusedProjectId)
  const folderKey = (folder: { projectId: string; worktreePath?: string | undefined } | null) =>
    folder && `${folder.projectId}:${folder.worktreePath}`
  const choices: Record<string, string | null | undefined> = {
    git: folderKey(gitContext),
    files: folderKey(filesRoot),
    devices: deviceThread?.id,
  }
  const choice = choices[activeTab]
  // The git status says whether the thread's worktree exists, but doesn't contain a new one at first. Once it
  // does, an empty tab shows the worktree. A tab that already shows a folder stays as it is.
  const canFill = useGitStatusStore(
    (state) => !choice && thread !== undefined && isFolderThere(thread, state),
  )
  const seen = useRef<typeof choices>({})

  useEffect(() => {
    if (!visible) return
    // Wait a frame, so that the thread's own pane renders first.
    const frame = requestAnimationFrame(() => {
      const isNewChoice = Boolean(choice) && seen.current[activeTab] !== choice
      seen.current[activeTab] = choice
      if (!isNewChoice) syncRightPanelToFocusedThread(activeTab)
    })
    return () => cancelAnimationFrame(frame)
  }, [visible, followsThread, activeTab, choice, id, projectId, worktreePath, canFill])
}
