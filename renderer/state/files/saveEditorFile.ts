import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { folderStatus } from '../git/folderStatus.ts'
import { worktreeKey } from '../git/prKeys.ts'
import { useGitStatusStore } from '../git/useGitStatusStore.ts'
import { hasConflictMarkers } from './conflictMarkers.ts'
import { createEditorFile, readEditorFile, writeEditorFile } from './editorHost.ts'
import type { FileEditorBuffer } from './fileEditorBuffer.ts'
import type { FilesRootContext } from './filesRoot.ts'
import type { EditorStore } from './openEditorFile.ts'
import { bufferAt } from './editorSession.ts'

/** `overwrites` is the version on disk that the save may replace, because the user has seen it and agreed. */
export type SaveOptions = { overwrites?: ProjectFile | undefined }

/**
 * Saves a file. Text typed during the save stays unsaved. Rejects if the file on disk is a version that the
 * user hasn't seen.
 */
export async function saveEditorFile(
  store: EditorStore,
  path: string,
  { overwrites }: SaveOptions = {},
): Promise<void> {
  const { rootContext: root, buffers } = store.get()
  const start = bufferAt(buffers, path)
  if (!root || start?.status !== 'ready' || start.isLoading || start.saveId || !start.isDirty) return
  const { content, modifiedAtMs, savedContent } = start
  const saveId = crypto.randomUUID()
  /** Changes the buffer being saved, even if the file was renamed after the save began. */
  const update = (change: (buffer: FileEditorBuffer) => FileEditorBuffer) => {
    store.set((session) => {
      const buffer = Object.values(session.buffers).find((each) => each.saveId === saveId)
      if (session.rootContext !== root || !buffer) return {}
      const next = change(buffer)
      return next === buffer ? {} : { buffers: { ...session.buffers, [next.path]: next } }
    })
  }

  store.set({ buffers: { ...buffers, [path]: { ...start, saveId } } })
  try {
    let base = modifiedAtMs
    if (overwrites) base = await versionToReplace(root, path, overwrites)
    else if (start.unconfirmedContent !== undefined) base = await lastOwnVersion(root, start)
    const written = await writeEditorFile(root, path, content, base).catch((error: unknown) => {
      if (isHostConnectionError(error)) update((buffer) => ({ ...buffer, unconfirmedContent: content }))
      throw error
    })
    let savedPath: string | undefined
    update(({ unconfirmedContent: _written, ...buffer }) => {
      const isSameFile = buffer.modifiedAtMs === modifiedAtMs && buffer.savedContent === savedContent
      if (buffer.status !== 'ready' || !isSameFile) return buffer
      savedPath = buffer.path
      return {
        ...buffer,
        modifiedAtMs: written.modifiedAtMs,
        savedContent: content,
        isDirty: buffer.content !== content,
      }
    })
    if (savedPath !== undefined) {
      const isWorktree = root.worktreePath !== undefined
      useGitStatusStore.getState().noteSavedFile(gitKeyOf(root), savedPath, isWorktree)
      if (!root.remoteServerId && !hasConflictMarkers(content)) stageResolvedFile(root, savedPath)
    }
  } finally {
    update(({ saveId: _saveId, ...buffer }) => buffer)
  }
}

/**
 * Returns the time of the version on disk that this save may replace. If the answer to an earlier save was
 * lost, the file may already contain the user's own text, which isn't a conflict.
 */
async function lastOwnVersion(
  root: FilesRootContext,
  { path, modifiedAtMs, unconfirmedContent }: FileEditorBuffer,
): Promise<number> {
  const present = await readEditorFile(root, path)
  const isOwn = present.status === 'ready' && (present.content ?? '') === unconfirmedContent
  return isOwn ? present.modifiedAtMs : modifiedAtMs
}

/** Returns the version to overwrite. A deleted file is created again first. */
async function versionToReplace(root: FilesRootContext, path: string, seen: ProjectFile): Promise<number> {
  if (seen.status !== 'missing') return seen.modifiedAtMs
  await createEditorFile(root, path)
  return (await readEditorFile(root, path)).modifiedAtMs
}

const gitKeyOf = ({ projectId, worktreePath }: FilesRootContext) =>
  worktreePath === undefined ? projectId : worktreeKey(projectId, worktreePath)

/**
 * Files whose conflicts were resolved by saving them, until the next commit or until the merge is aborted.
 */
const settled = new Set<string>()

/**
 * Stages a conflicting file that is saved without conflict markers, because that resolves the conflict. Later
 * saves of the file are staged too, because the commit only includes what is staged. Users often save again
 * after a commit hook has rejected the first version.
 */
function stageResolvedFile(root: FilesRootContext, path: string): void {
  const git = useGitStatusStore.getState()
  const { projectId, worktreePath, projectLocation } = root
  const status = folderStatus(git, projectId, worktreePath)
  const isAmong = (changes: readonly GitFileChange[] = []) => changes.some((change) => change.path === path)
  const key = gitKeyOf(root)
  const place = JSON.stringify([key, status?.headSha, path])
  if (isAmong(status?.conflictFiles)) settled.add(place)
  else if (!settled.has(place)) return
  else if (!status?.mergeInProgress && !isAmong(status?.staged)) return void settled.delete(place)
  git.optimisticStageFile(key, path, worktreePath !== undefined)
  callHost('gitStage', { projectLocation, filePath: path }).catch((error: unknown) =>
    captureRendererException(error, { featureArea: 'git' }),
  )
}
