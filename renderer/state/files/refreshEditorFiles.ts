import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { readEditorFile } from './editorHost.ts'
import { createBuffer, type FileEditorBuffer } from './fileEditorBuffer.ts'
import type { EditorStore } from './openEditorFile.ts'

/** Reloads all open files without unsaved changes, or only one of them, and shows all changes at once. */
export async function refreshEditorFiles(store: EditorStore, onlyPath?: string): Promise<void> {
  const { rootContext: root, buffers } = store.get()
  const isMeant = ({ path }: FileEditorBuffer) => onlyPath === undefined || path === onlyPath
  const candidates = Object.values(buffers).filter((buffer) => isMeant(buffer) && mayRefresh(buffer))
  if (!root || candidates.length === 0) return
  const reads = candidates.map(async (buffer) => {
    // On failure, the buffer stays as it is.
    const file = await readEditorFile(root, buffer.path).catch(() => null)
    return { buffer, file }
  })
  const results = await Promise.all(reads)
  const { buffers: shown } = store.get()
  store.set((session) => {
    if (session.rootContext !== root) return {}
    const refreshed = results.flatMap(({ buffer, file }) => {
      // Skip files that the user has edited, saved or renamed while they were being read.
      if (!file || session.buffers[buffer.path] !== buffer) return []
      const next = refreshBuffer(buffer, file)
      return next === buffer ? [] : [[buffer.path, next] as const]
    })
    return refreshed.length > 0 ? { buffers: { ...session.buffers, ...Object.fromEntries(refreshed) } } : {}
  })
  if (store.get().rootContext !== root) return
  // While these files were being read, another refresh has already changed them in the editor. It may have
  // read an older version, so read the files again.
  const overtaken = results.filter(({ buffer }) => shown[buffer.path] && shown[buffer.path] !== buffer)
  await Promise.all(overtaken.map(({ buffer }) => refreshEditorFiles(store, buffer.path)))
}

/**
 * Whether to reload an open file. Files that couldn't be shown are reloaded, too, because a missing file may
 * be back, for example after the user has switched branches.
 */
function mayRefresh({ isDirty, isLoading }: FileEditorBuffer): boolean {
  return !isDirty && !isLoading
}

function refreshBuffer(buffer: FileEditorBuffer, file: ProjectFile): FileEditorBuffer {
  const { status, modifiedAtMs } = file
  if (status === 'ready' && buffer.status === 'ready' && (file.content ?? '') === buffer.content) {
    const isCurrent = buffer.modifiedAtMs === modifiedAtMs && buffer.savedContent === buffer.content
    return isCurrent ? buffer : { ...buffer, modifiedAtMs, savedContent: buffer.content }
  }
  const isSameMedia =
    status !== 'ready' &&
    status === buffer.status &&
    modifiedAtMs === buffer.modifiedAtMs &&
    file.sizeBytes === buffer.sizeBytes
  return isSameMedia ? buffer : createBuffer(buffer.path, file, buffer.gitDiff)
}
