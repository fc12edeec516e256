import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { findEditorFile } from '../../state/files/editorHost.ts'
import { bufferAt } from '../../state/files/editorSession.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { askToOverwrite } from './askToOverwrite.tsx'
import { mergeEdits } from './mergeEdits.ts'

const listeners = new Set<(path: string) => void>()

/** Saves the current file. If that fails, the user sees the error and the text stays unsaved. */
export function saveOpenFile(): void {
  const { activePath } = useFileEditorStore.getState()
  if (activePath) save(activePath).catch(showFailure)
}

async function save(path: string): Promise<void> {
  let seen: ProjectFile | undefined
  let isJoined = false
  while (!(await saveOver(path, seen))) {
    const { rootContext: root, buffers } = useFileEditorStore.getState()
    const buffer = bufferAt(buffers, path)
    if (!root || !buffer) return
    seen = await findEditorFile(root, path)
    // Overwrite the file without asking if it contains a text that this editor has loaded before or is saving
    // now, because nothing would be lost. This happens after switching to another branch and back.
    const known = [buffer.content, buffer.savedContent]
    const isKnown = seen.status === 'ready' && known.includes(seen.content ?? '')
    if (isKnown) continue
    const merged =
      seen.status === 'ready'
        ? mergeEdits(buffer.savedContent, buffer.content, seen.content ?? '')
        : undefined
    if (merged === undefined) {
      if (!(await askToOverwrite(path, buffer.content, seen))) return
      continue
    }
    useFileEditorStore.getState().updateBuffer(path, merged)
    isJoined = true
  }
  if (isJoined)
    toast.info(t('{path} had changed on disk. It now contains those changes and yours.', { path }))
  for (const listener of listeners) listener(path)
}

/** Saves the file. Returns false, without saving, if it was changed elsewhere since it was loaded. */
async function saveOver(path: string, overwrites: ProjectFile | undefined): Promise<boolean> {
  try {
    await useFileEditorStore.getState().saveFile(path, { overwrites })
    return true
  } catch (error) {
    if (!isRecord(error) || error.code !== 'file_changed') throw error
    return false
  }
}

export function onFileSaved(listener: (path: string) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
