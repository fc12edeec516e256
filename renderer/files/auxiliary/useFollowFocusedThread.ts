import { useEffect, useRef } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { isFolderThere, syncRightPanelToFocusedThread } from '../../state/panels/followFocusedThread.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectFocusedProjectId, useFocusedPaneId } from '../../state/selectors/panes.ts'
import { useThread } from '../../state/selectors/records.ts'

type Folder = { projectId: string; worktreePath?: string | undefined }

/** What the tabs of a panel show. */
type Shown = {
  gitContext?: Folder | null
  filesRoot?: Folder | null
  deviceThread?: { id: string } | undefined
}

/**
 * Switches a visible tab to the folder of the focused thread or draft, unless the user has just selected
 * another folder. Every place that shows tabs calls this, with null while it shows none.
 */
export function useFollowFocusedThread(
  tab: RightPanelTab | null,
  { gitContext, filesRoot, deviceThread }: Shown,
): void {
  const followsThread = usePanelStore((state) => state.rightPanelFollowsThread)
  const thread = useThread(useFocusedPaneId())
  const { id, worktreePath } = thread ?? {}
  const projectId = useAppStore(selectFocusedProjectId)
  const folderKey = (folder: Folder | null | undefined) =>
    folder && `${folder.projectId}:${folder.worktreePath}`
  const choices: Record<string, string | null | undefined> = {
    git: folderKey(gitContext),
    files: folderKey(filesRoot),
    devices: deviceThread?.id,
  }
  const choice = tab && choices[tab]
  // The git status says whether the thread's worktree exists, but doesn't contain a new one at first. Once it
  // does, an empty tab shows the worktree. A tab that already shows a folder stays as it is.
  const canFill = useGitStatusStore(
    (state) => !choice && thread !== undefined && isFolderThere(thread, state),
  )
  const seen = useRef<typeof choices>({})

  useEffect(() => {
    if (!tab) return
    // Wait a frame, so that the thread's own pane renders first.
    const frame = requestAnimationFrame(() => {
      const isNewChoice = Boolean(choice) && seen.current[tab] !== choice
      seen.current[tab] = choice
      if (!isNewChoice) syncRightPanelToFocusedThread(tab)
    })
    return () => cancelAnimationFrame(frame)
  }, [followsThread, tab, choice, id, projectId, worktreePath, canFill])
}
