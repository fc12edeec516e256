import type { Project } from '../../../contracts/records/projects/project.ts'
import { captureRendererException } from '../../../frame/telemetry/crashReporting.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import type { GitDiff } from '../../../state/files/fileEditorBuffer.ts'
import { type FilesRootContext, makeFilesRootContext } from '../../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../../state/files/useFileEditorStore.ts'
import { activateFilesRoot } from './activateFilesRoot.ts'
import { bufferAt } from '../../../state/files/editorSession.ts'
import { routeWindowNavigation } from '../navigation/routeWindowNavigation.ts'

export type OpenFileTarget = {
  lineNumber?: number
  markdownPreview?: boolean
  /** Set to mark the changed lines of the file in the editor. */
  gitDiff?: { status: string; staged: boolean }
}

/** Opens a file of a project or worktree. Shows an error if that fails. */
export async function openProjectFileInEditor(
  project: Project,
  worktreePath: string | null | undefined,
  rootLabel: string | null | undefined,
  filePath: string,
  lineOrTarget: number | OpenFileTarget = {},
): Promise<void> {
  const { gitDiff, ...options } =
    typeof lineOrTarget === 'number' ? { lineNumber: lineOrTarget, gitDiff: undefined } : lineOrTarget
  if (routeWindowNavigation({ kind: 'file', path: filePath, lineNumber: options.lineNumber })) return
  const root = makeFilesRootContext(project, worktreePath, rootLabel)
  if (!activateFilesRoot(root)) return
  const placeholder = gitDiff && opensWithGitDiff(gitDiff.status) ? { diff: '' } : undefined
  const diff = placeholder && readGitDiff(root, filePath, gitDiff?.staged ?? false)
  try {
    const { path } = await useFileEditorStore
      .getState()
      .openFile(filePath, isCompactLayout() ? 'fullscreen' : 'modal', false, {
        ...options,
        ...(placeholder && { gitDiff: placeholder }),
      })
    if (placeholder) replaceGitDiff(path, placeholder, await diff)
  } catch (error) {
    captureRendererException(error, { featureArea: 'file-editor' })
    toast.danger(t("The file couldn't be opened."))
  }
}

/**
 * Whether the editor marks the changes of a file with this git status. Not for new files, because all of
 * their lines would be marked.
 */
export function opensWithGitDiff(status: string): boolean {
  return !['?', 'A'].includes(status)
}

async function readGitDiff(
  { projectLocation }: FilesRootContext,
  filePath: string,
  staged: boolean,
): Promise<GitDiff | undefined> {
  try {
    return await callHost('getGitDiff', { projectLocation, filePath, staged })
  } catch (error) {
    captureRendererException(error, { featureArea: 'git' })
    return undefined // The file opens without a diff.
  }
}

/**
 * Updates the diff of an open file. Unstaged changes take precedence, because they match the
 * text in the editor.
 */
export async function rereadGitDiff(
  root: FilesRootContext,
  path: string,
  hasChanges: boolean,
): Promise<void> {
  const before = bufferAt(useFileEditorStore.getState().buffers, path)?.gitDiff
  if (!before) return
  const unstaged = hasChanges ? await readGitDiff(root, path, false) : undefined
  const diff = hasChanges && !unstaged?.diff ? await readGitDiff(root, path, true) : unstaged
  replaceGitDiff(path, before, diff)
}

/**
 * Replaces the placeholder for a file's diff when the diff has been read. No-op if the file was closed, or
 * opened again with another diff.
 */
function replaceGitDiff(path: string, placeholder: GitDiff, diff: GitDiff | undefined): void {
  useFileEditorStore.setState(({ buffers }) => {
    const buffer = bufferAt(buffers, path)
    if (buffer?.gitDiff !== placeholder) return {}
    const { gitDiff: _placeholder, ...rest } = buffer
    return { buffers: { ...buffers, [path]: diff ? { ...rest, gitDiff: diff } : rest } }
  })
}
