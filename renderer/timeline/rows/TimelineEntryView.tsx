import type { ReactNode } from 'react'
import { QuestionAnswerRecordSchema } from '../../contracts/records/threads/threadInput.ts'
import type { TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import type { CheckpointRevertTarget } from '../revert/CheckpointRevertButton.tsx'
import { useRuntimeItem } from '../useRuntimeItem.ts'
import { AssistantMessageRow } from './AssistantMessageRow.tsx'
import { ReasoningRow } from './ReasoningRow.tsx'
import { ToolCallEnterAnimation } from './seenItems.tsx'
import { FailureRow, ModelSwitchRow, PlanStepsRow, ProviderHandoffRow } from './statementRows.tsx'
import { ToolCallGroupRow } from './toolGroup/ToolCallGroupRow.tsx'
import { ActivityRow } from './tools/ActivityRow.tsx'
import { ImageGroupRow, ToolResultRow } from './tools/ToolResultRow.tsx'
import { QuestionAnswersCard } from './userMessage/QuestionAnswersCard.tsx'
import { UserMessageItemRow } from './userMessage/UserMessageRow.tsx'

type Props = {
  threadId: string
  entry: TimelineEntry
  isLive: boolean
  isTurnActive: boolean
  isReasoningLive: boolean
  checkpointRevert: CheckpointRevertTarget | null
  onHeightChange: () => void
  onVirtualizerLayoutChange: () => void
}

export function TimelineEntryView(props: Props) {
  const { threadId, entry } = props
  if (entry.kind === 'tool_call_group') return <ToolCallGroupRow {...props} itemIds={entry.itemIds} />
  if (entry.kind === 'image_group') return <ImageGroupRow threadId={threadId} itemIds={entry.itemIds} />
  return <ItemRow {...props} />
}

function ItemRow({ threadId, entry, isTurnActive, isReasoningLive, checkpointRevert }: Props) {
  const item = useRuntimeItem(threadId, entry.id)
  if (!item) return null
  if (item.type === 'reasoning') return <ReasoningRow item={item} isLive={isReasoningLive} />
  const row = renderRuntimeItemRow(threadId, item, isTurnActive, checkpointRevert)
  return item.type.endsWith('_message') ? (
    row
  ) : (
    <ToolCallEnterAnimation item={item}>{row}</ToolCallEnterAnimation>
  )
}

export function renderRuntimeItemRow(
  threadId: string,
  item: RuntimeItem,
  isTurnActive: boolean,
  checkpointRevert: CheckpointRevertTarget | null,
): ReactNode {
  switch (item.type) {
    case 'user_message':
      return <UserMessageItemRow threadId={threadId} item={item} checkpointRevert={checkpointRevert} />
    case 'question_answer': {
      const questions = QuestionAnswerRecordSchema.safeParse(item.payload).data?.questions ?? []
      return <QuestionAnswersCard questions={questions} checkpointRevert={checkpointRevert} />
    }
    case 'assistant_message':
      return <AssistantMessageRow threadId={threadId} item={item} isTurnActive={isTurnActive} />
    case 'error':
      return <FailureRow threadId={threadId} item={item} />
    case 'plan':
      return <PlanStepsRow item={item} />
    case 'command_execution':
    case 'file_change':
    case 'web_search':
      return <ActivityRow item={item} />
    case 'image_view':
    case 'tool_call':
    case 'mcp_tool_call':
    case 'dynamic_tool_call':
      return <ToolResultRow item={item} threadId={threadId} />
    case 'provider_handoff':
      return <ProviderHandoffRow threadId={threadId} item={item} />
    case 'model_switch':
      return <ModelSwitchRow threadId={threadId} item={item} />
    default:
      return null
  }
}
