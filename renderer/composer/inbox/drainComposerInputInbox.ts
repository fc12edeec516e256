import type { ComposerInputHandle } from '../types.ts'
import { useComposerInputInboxStore } from './useComposerInputInboxStore.ts'

/**
 * Appends the content that other views have added for this composer, such as review comments, after a blank
 * line. Doesn't change the focus or the caret.
 */
export function drainComposerInputInbox(editor: ComposerInputHandle, composerKeys: readonly string[]): void {
  for (const batch of composerKeys.flatMap((key) => useComposerInputInboxStore.getState().drain(key))) {
    const isEmpty = editor.serializeSegments().length === 0
    editor.insertSegments(isEmpty ? batch : [{ kind: 'text', content: '\n\n' }, ...batch], {
      atEnd: true,
      focus: false,
    })
  }
}

export function worktreeComposerKey(projectId: string, worktreePath: string): string {
  return `worktree:${projectId}:${worktreePath}`
}
