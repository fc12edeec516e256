import { t } from '../../frame/text/t.ts'
import { useAskedFolder } from '../create/pickFolder.ts'
import { RemoteHostFolderPicker } from './MachineFolderPicker.tsx'

export function AskedFolderPicker() {
  const asked = useAskedFolder((state) => state.asked)
  if (!asked) return null
  return (
    <RemoteHostFolderPicker
      title={t('Choose a folder')}
      initialPath={asked.start}
      onSelect={asked.answer}
      onClose={() => asked.answer(undefined)}
    />
  )
}
