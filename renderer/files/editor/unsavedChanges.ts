import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { bufferAt } from '../../state/files/editorSession.ts'
import { hasUnsavedFileEditorChanges } from '../../state/files/hasUnsavedFileEditorChanges.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'

/** The maximum time to wait for a save, which may hang without a connection to the host. */
const LONGEST_SAVE_WAIT_MS = 3000

const isSaving = () =>
  Object.values(useFileEditorStore.getState().buffers).some(({ saveId }) => saveId !== undefined)

/** Waits for running saves, so that the user isn't asked about changes that are being saved. */
function savesEnded(): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      stopWatching()
      clearTimeout(limit)
      resolve()
    }
    const stopWatching = useFileEditorStore.subscribe(() => isSaving() || end())
    const limit = setTimeout(end, LONGEST_SAVE_WAIT_MS)
  })
}

/** Resolves to true if the file has no unsaved changes any more. */
export async function confirmDiscardingFile(path: string): Promise<boolean> {
  if (isSaving()) await savesEnded()
  if (!bufferAt(useFileEditorStore.getState().buffers, path)?.isDirty) return true
  const isConfirmed = await askToConfirm({
    title: t('Discard unsaved changes in {path}?', { path }),
    body: t('The file stays as it was last saved.'),
    confirmLabel: t('Discard'),
  })
  if (isConfirmed) useFileEditorStore.getState().discardFileChanges(path)
  return isConfirmed
}

export async function closeEditorTab(path: string): Promise<void> {
  if (await confirmDiscardingFile(path)) useFileEditorStore.getState().closeTab(path)
}

/** Asks for confirmation if there are unsaved changes. The tabs and their text stay for the next time. */
export async function requestEditorClose(close: () => void): Promise<void> {
  const question = {
    title: t('Close the editor with unsaved changes?'),
    body: t('They stay in their tabs, but are lost when this window closes.'),
    confirmLabel: t('Close editor'),
  }
  if (isSaving()) await savesEnded()
  if (!hasUnsavedFileEditorChanges() || (await askToConfirm(question))) close()
}

let isGuarding = false

/**
 * Asks before the page closes, because browsers close it on Ctrl+W. The listener is never removed, because
 * unsaved text can outlive the editor.
 */
export function guardUnsavedChanges(): void {
  if (isGuarding) return
  isGuarding = true
  window.addEventListener('beforeunload', (event) => {
    if (!hasUnsavedFileEditorChanges()) return
    event.preventDefault()
    // The desktop app doesn't show the browser's question, and its window would simply not close. So ask
    // here.
    if (hasClientCapability('nativeShell')) void offerToCloseWindow()
  })
}

async function offerToCloseWindow(): Promise<void> {
  const isConfirmed = await askToConfirm({
    title: t('Close the window with unsaved changes?'),
    body: t('The files in the editor stay as they were last saved.'),
    confirmLabel: t('Discard and close'),
  })
  if (!isConfirmed) return
  const { buffers, discardFileChanges } = useFileEditorStore.getState()
  for (const path of Object.keys(buffers)) discardFileChanges(path)
  window.close()
}
