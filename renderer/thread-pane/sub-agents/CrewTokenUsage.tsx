import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { CrewBinding } from '../../contracts/records/threads/threadConfig.ts'

export const CrewTokenUsage = notBuiltView<{
  threadId: string
  crewBinding?: CrewBinding | undefined
  refreshKey: number
}>('token usage of a crew')
