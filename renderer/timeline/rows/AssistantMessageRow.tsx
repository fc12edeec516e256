import { assistantItemText } from '../../threads/projection/assistantText.ts'
import type { RuntimeItem } from '../../threads/runtime/types.ts'
import { MarkdownOrPlainText } from '../markdown/MarkdownOrPlainText.tsx'

/** notBuilt: only the message's text so far. */
export function AssistantMessageRow({
  item,
}: {
  threadId: string
  item: RuntimeItem
  isTurnActive: boolean
}) {
  return <MarkdownOrPlainText text={assistantItemText(item)} />
}
