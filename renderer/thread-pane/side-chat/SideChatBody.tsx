import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { SideChatEntry } from '../../contracts/shell/sideChat.ts'

export const SideChatBody = notBuiltView<{
  entry: SideChatEntry
  surface: 'panel' | 'window'
  visible: boolean
}>('side chat')
