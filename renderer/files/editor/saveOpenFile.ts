import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'

const listeners = new Set<(path: string) => void>()

/** Saves the file in sight. When that fails it says so, and the text stays unsaved. */
export function saveOpenFile(): void {
  const { activePath } = useFileEditorStore.getState()
  if (activePath) save(activePath).catch(showFailure)
}

async function save(path: string): Promise<void> {
  const { saveFile } = useFileEditorStore.getState()
  try {
    await saveFile(path)
  } catch (error) {
    if (!isRecord(error) || error.code !== 'file_changed') throw error
    const isWanted = await askToConfirm({
      title: t('Overwrite the file?'),
      body: t(
        '{path} has changed or disappeared since you opened it. Your text would take the place of what is there now.',
        {
          path,
        },
      ),
      confirmLabel: t('Overwrite'),
    })
    if (!isWanted) return
    await saveFile(path, { overwrites: true })
  }
  for (const listener of listeners) listener(path)
}

export function onFileSaved(listener: (path: string) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
