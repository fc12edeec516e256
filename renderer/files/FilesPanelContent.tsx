import { notBuiltView } from '../contracts/notBuilt.ts'
import type { FilesRootContext } from '../state/files/filesRoot.ts'

export const FilesPanelContent = notBuiltView<{
  rootContext: FilesRootContext
  compact?: boolean
  visible?: boolean
  compactActionsVisible?: boolean
}>('files panel')
