import { notBuiltView } from '../../contracts/notBuilt.ts'

export const StreamingMarkdownText = notBuiltView<{
  text: string
  isStreaming: boolean
  initialRevealKey?: string
}>('streaming text')
