import { attachPastedFiles } from '../../composer/attachments/attachPastedFiles.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { draftAttachmentsFromPaths } from '../../state/drafts/draftAttachments.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'
import type { ThreadBodyProps } from '../pane/paneProps.ts'
import type { ThreadDraft } from './useThreadDraft.ts'

/** The ways to add files to a thread's composer. */
export function threadAttachmentInput(
  { threadId, pickFiles, importFiles }: Pick<ThreadBodyProps, 'threadId' | 'pickFiles' | 'importFiles'>,
  { editor, attachments }: ThreadDraft,
) {
  /**
   * Adds the files to this thread, even if the user has switched to another one while the picker was open or
   * the files were being copied.
   */
  function attach(paths: readonly string[] | null | undefined, source?: DraftAttachment['source']) {
    if (!paths?.length) return
    if (editor.current) attachments.addFiles(paths, source)
    else useAppStore.getState().appendThreadDraftAttachments(threadId, draftAttachmentsFromPaths(paths))
  }
  const pick =
    pickFiles ?? (readBridge()?.pickFiles && (() => callHost('pickFiles', { attachmentThreadId: threadId })))
  return {
    onAttachFiles: attach,
    onPickFiles: pick && (() => void pick().then(attach, showFailure)),
    onImportFiles: importFiles && ((files: File[]) => void importFiles(files).then(attach, showFailure)),
    onPasteFiles: (files: readonly File[]) => attachPastedFiles(attachments.addClipboardImage, attach, files),
  }
}
