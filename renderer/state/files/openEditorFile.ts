import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { captureAnalyticsEvent } from '../../frame/telemetry/productAnalytics.ts'
import { parseConflictMarkers } from './conflictMarkers.ts'
import { readEditorFile } from './editorHost.ts'
import { isAbsoluteEditorPath, resolveProjectRelativePath } from './editorPaths.ts'
import { closeTabs, type EditorOverlayMode, type EditorSession, placeTab, bufferAt } from './editorSession.ts'
import {
  bufferAsFile,
  createBuffer,
  createPlaceholder,
  type FileEditorBuffer,
  type GitDiff,
} from './fileEditorBuffer.ts'
import type { FilesRootContext } from './filesRoot.ts'
import { refreshEditorFiles } from './refreshEditorFiles.ts'

export type OpenFileOptions = { lineNumber?: number; markdownPreview?: boolean; gitDiff?: GitDiff }

export type EditorStore = {
  get: () => EditorSession
  set: (patch: Partial<EditorSession> | ((session: EditorSession) => Partial<EditorSession>)) => void
}

let lastRevealToken = 0

/**
 * Shows a file immediately, and fills in the text when it has been read. `mode` is how the editor covers the
 * window. If it is null, that doesn't change.
 */
export async function openEditorFile(
  store: EditorStore,
  path: string,
  mode: EditorOverlayMode | null,
  isPreview: boolean,
  { lineNumber = 0, markdownPreview, gitDiff }: OpenFileOptions,
): Promise<ProjectFile> {
  const session = store.get()
  const root = session.rootContext
  if (!root) throw new Error('No file editor context is active.')
  const key = resolveProjectRelativePath(root, path)
  const open = bufferAt(session.buffers, key)
  const loadId = crypto.randomUUID()
  const buffer =
    open && !open.isLoading ? withGitDiff(open, gitDiff) : createPlaceholder(key, loadId, gitDiff)
  const placed = placeTab(session, key, isPreview)
  const hasLine = Number.isFinite(lineNumber) && lineNumber > 0
  store.set({
    ...placed,
    buffers: { ...placed.buffers, [key]: buffer },
    activePath: key,
    markdownPreviewPath: markdownPreview ? key : null,
    ...(mode && { overlayMode: mode }),
    // Don't move the focus into a preview, because the user may be browsing through files in the tree.
    ...((hasLine || !isPreview) && { pendingReveal: makeReveal(key, hasLine ? lineNumber : undefined) }),
  })
  // Scrolls to the first conflict, unless a line was requested or the user was already in this file.
  const showConflict = ({ path: openPath, content = '' }: Pick<ProjectFile, 'path' | 'content'>) => {
    const [first] = hasLine || session.activePath === key ? [] : parseConflictMarkers(content ?? '')
    const reveal = first && makeReveal(openPath, first.currentHeaderLine)
    if (reveal && store.get().activePath === openPath)
      store.set({ pendingReveal: isPreview ? { ...reveal, isAside: true } : reveal })
  }
  if (!buffer.isLoading) {
    showConflict(buffer)
    // Read the file again, because changes aren't reported for files outside the project or in folders that
    // git ignores.
    void refreshEditorFiles(store, key)
    return bufferAsFile(buffer)
  }

  const file = await load(store, root, buffer, gitDiff)
  if (file.isShown) {
    showConflict(file)
    countOpening(file.path, mode)
  }
  const { isShown: _isShown, ...result } = file
  return result
}

export function makeReveal(path: string, lineNumber?: number): EditorSession['pendingReveal'] {
  return { path, token: ++lastRevealToken, ...(lineNumber !== undefined && { lineNumber }) }
}

/**
 * Reads a file for which the editor already shows an empty placeholder. The user may rename, close or reopen
 * the file during the read.
 */
async function load(
  store: EditorStore,
  root: FilesRootContext,
  placeholder: FileEditorBuffer,
  gitDiff: GitDiff | undefined,
): Promise<ProjectFile & { isShown: boolean }> {
  const findPlaceholder = () => {
    const { rootContext, buffers } = store.get()
    if (rootContext !== root) return undefined
    return Object.values(buffers).find(({ loadId }) => loadId === placeholder.loadId)
  }
  for (let reading = placeholder; ;) {
    try {
      const file = await readEditorFile(root, reading.path)
      const current = findPlaceholder()
      if (!current) return { ...file, isShown: false }
      const { path } = current
      store.set(({ buffers }) => ({ buffers: { ...buffers, [path]: createBuffer(path, file, gitDiff) } }))
      return { ...file, path, isShown: true }
    } catch (error) {
      const current = findPlaceholder()
      if (!current) throw error
      if (current === reading) {
        store.set((session) => closeTabs(session, (path) => path === reading.path))
        throw error
      }
      reading = current // The file was renamed while it was read under its old name.
    }
  }
}

function withGitDiff(buffer: FileEditorBuffer, gitDiff: GitDiff | undefined): FileEditorBuffer {
  if (buffer.gitDiff === gitDiff) return buffer
  const { gitDiff: _former, ...rest } = buffer
  return gitDiff ? { ...rest, gitDiff } : rest
}

function countOpening(path: string, mode: EditorOverlayMode | null): void {
  try {
    captureAnalyticsEvent('file.opened', {
      overlay_mode: mode ?? 'unchanged',
      source: isAbsoluteEditorPath(path) ? 'external' : 'project',
    })
  } catch (error) {
    captureRendererException(error, { featureArea: 'analytics' })
  }
}
