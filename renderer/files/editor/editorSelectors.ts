/*
 * Derives from the editor's session which buffer is active and whether it is shown rendered.
 */
import { isMarkdownPath, isSvgPath } from '../../frame/util/paths.ts'
import { bufferAt, type EditorSession } from '../../state/files/editorSession.ts'

export function selectActiveBuffer({ buffers, activePath }: EditorSession) {
  return activePath === null ? undefined : bufferAt(buffers, activePath)
}

export function selectHasRenderedView({ activePath }: EditorSession): boolean {
  return activePath !== null && (isMarkdownPath(activePath) || isSvgPath(activePath))
}

/**
 * The first check also matters when no file is open, because two null paths would be equal.
 */
export function selectShowsPreview(session: EditorSession): boolean {
  return selectHasRenderedView(session) && session.markdownPreviewPath === session.activePath
}
