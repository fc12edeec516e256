import { notBuiltView } from '../contracts/notBuilt.ts'
import type { GitReviewContext } from '../state/panels/panelState.ts'

export const GitPanelContent = notBuiltView<{
  gitPanelContext: GitReviewContext | null
  onClose: () => void
  onExpandToOverlay: () => void
  hideToolbar?: boolean
  touchMode?: boolean
  compactHeaderActions?: boolean
}>('git panel')
