import { notBuiltView } from '../contracts/notBuilt.ts'

export const DevTerminalPanel = notBuiltView<{
  visible?: boolean
  hideHeader?: boolean
  positionOverride?: 'mobile'
  onEmpty?: () => void
}>('terminal panel')
