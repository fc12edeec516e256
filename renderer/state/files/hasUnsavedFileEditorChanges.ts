import { useFileEditorStore } from './useFileEditorStore.ts'

/** Ask the user before anything ends the editor's session while this holds. */
export function hasUnsavedFileEditorChanges(): boolean {
  return Object.values(useFileEditorStore.getState().buffers).some(({ isDirty }) => isDirty)
}
