import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { readEditorFile } from './editorHost.ts'
import { createBuffer, type FileEditorBuffer } from './fileEditorBuffer.ts'
import type { EditorStore } from './openEditorFile.ts'

/** Reads all open files again that nobody has edited, or only one, and shows what changed in one step. */
export async function refreshEditorFiles(store: EditorStore, onlyPath?: string): Promise<void> {
  const { rootContext: root, buffers } = store.get()
  const isMeant = ({ path }: FileEditorBuffer) => onlyPath === undefined || path === onlyPath
  const candidates = Object.values(buffers).filter((buffer) => isMeant(buffer) && mayRefresh(buffer))
  if (!root || candidates.length === 0) return
  const reads = candidates.map(async (buffer) => {
    const file = await readEditorFile(root, buffer.path).catch(() => null) // The buffer stays as it is.
    return { buffer, file }
  })
  const results = await Promise.all(reads)
  const { buffers: shown } = store.get()
  store.set((session) => {
    if (session.rootContext !== root) return {}
    const refreshed = results.flatMap(({ buffer, file }) => {
      // Whoever edited, saved or renamed the file meanwhile knows better.
      if (!file || session.buffers[buffer.path] !== buffer) return []
      const next = refreshBuffer(buffer, file)
      return next === buffer ? [] : [[buffer.path, next] as const]
    })
    return refreshed.length > 0 ? { buffers: { ...session.buffers, ...Object.fromEntries(refreshed) } } : {}
  })
  if (store.get().rootContext !== root) return
  // Files may change twice in a row, and an earlier look that ended meanwhile has shown the state in between.
  const overtaken = results.filter(({ buffer }) => shown[buffer.path] && shown[buffer.path] !== buffer)
  await Promise.all(overtaken.map(({ buffer }) => refreshEditorFiles(store, buffer.path)))
}

/** Also what could not be shown: a file that was gone for a moment, as when branches are switched, comes back. */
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
