/*
 * Compares a file's git status with that of the previous render, and rereads the diff only when
 * the same file's status has really changed.
 */
import { useEffect, useRef } from 'react'
import { fileSignature } from '../../git/list/fileSignature.ts'
import type { FileEditorBuffer } from '../../state/files/fileEditorBuffer.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { folderStatus } from '../../state/git/folderStatus.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { rereadGitDiff } from '../../threads/actions/panels/openProjectFileInEditor.ts'

/** Reloads a file's diff when its git status changes, such as after a commit. */
export function useFreshGitDiff(root: FilesRootContext, buffer: FileEditorBuffer | undefined): void {
  const path = buffer?.gitDiff && buffer.path
  // Returns a string, so that status updates for other files don't render the component again.
  // Undefined means that the status or path isn't known, while an empty string means that the file
  // has no changes.
  const changes = useGitStatusStore((state) => {
    const status = folderStatus(state, root.projectId, root.worktreePath)
    if (!status || path === undefined) return undefined
    const ofFile = [...status.staged, ...status.unstaged].filter((change) => change.path === path)
    return ofFile.map(fileSignature).join('\n')
  })
  const known = useRef({ path, changes })
  useEffect(() => {
    const before = known.current
    known.current = { path, changes }
    // Switching files or first learning the status is no news. After a commit, the signatures turn
    // into an empty string, which is news.
    const isNews = before.path === path && before.changes !== undefined && before.changes !== changes
    if (isNews && path !== undefined && changes !== undefined) void rereadGitDiff(root, path, changes !== '')
  }, [root, path, changes])
}
