import { notBuiltView } from '../../contracts/notBuilt.ts'

export const SubAgentOverlay = notBuiltView<{
  threadId: string
  parentItemId: string
  hideHeader?: boolean
  visible?: boolean
}>('run of a sub-agent')
