import { showFailure } from '../../frame/toast/showFailure.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'

const listeners = new Set<(path: string) => void>()

/** Saves the file in sight. When that fails it says so, and the text stays unsaved. */
export function saveOpenFile(): void {
  const { activePath, saveFile } = useFileEditorStore.getState()
  if (activePath)
    saveFile(activePath).then(() => listeners.forEach((listener) => listener(activePath)), showFailure)
}

export function onFileSaved(listener: (path: string) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
