import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { RuntimeItem } from '../../threads/runtime/types.ts'

export const AssistantMessageRow = notBuiltView<{
  threadId: string
  item: RuntimeItem
  isTurnActive: boolean
}>('assistant message')
