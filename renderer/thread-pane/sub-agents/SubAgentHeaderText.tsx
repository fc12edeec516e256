import { notBuiltView } from '../../contracts/notBuilt.ts'

export const SubAgentHeaderText = notBuiltView<{
  threadId: string
  parentItemId: string
  compact?: boolean
  part?: 'title' | 'description'
}>('title of a sub-agent')
