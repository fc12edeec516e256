import { notBuiltView } from '../../contracts/notBuilt.ts'

export const SubAgentPageBar = notBuiltView<{ threadId: string }>('bar of sub-agents')
