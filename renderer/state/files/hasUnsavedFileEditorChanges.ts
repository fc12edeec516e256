import { useFileEditorStore } from './useFileEditorStore.ts'

/** Whether ending the editor's session would lose text. Ask the user first if so. */
export function hasUnsavedFileEditorChanges(): boolean {
  return Object.values(useFileEditorStore.getState().buffers).some(({ isDirty }) => isDirty)
}
