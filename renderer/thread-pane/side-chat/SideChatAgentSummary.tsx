import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { SideChatEntry } from '../../contracts/shell/sideChat.ts'

export const SideChatAgentSummary = notBuiltView<{ entry: SideChatEntry }>('agent of a side chat')
