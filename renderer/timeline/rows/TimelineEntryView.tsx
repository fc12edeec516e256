/*
 * Chooses the component that draws an entry of the timeline. Groups of tool calls and of images go
 * straight to their own rows. Any other entry stands for a single item, which is read from the
 * store by the entry's id and drawn by the function that the `ROWS` table holds for its type.
 * Except for messages and reasoning, the result is wrapped in an enter animation.
 */
import type { ReactNode } from 'react'
import type { KnownRuntimeItemType } from '../../contracts/records/threads/runtimeEvent.ts'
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

/**
 * The checks on `kind` come first because only the two group kinds are read through `itemIds`. The
 * group of tool calls receives all props, while the image group needs only the thread and its
 * items.
 */
export function TimelineEntryView(props: Props) {
  const { threadId, entry } = props
  if (entry.kind === 'tool_call_group') return <ToolCallGroupRow {...props} itemIds={entry.itemIds} />
  if (entry.kind === 'image_group') return <ImageGroupRow threadId={threadId} itemIds={entry.itemIds} />
  return <ItemRow {...props} />
}

function ItemRow({ threadId, entry, ...state }: Props) {
  const item = useRuntimeItem(threadId, entry.id)
  // The item may be absent, and its type may be one that the table doesn't know. `Object.hasOwn`
  // also refuses inherited names such as `toString`, which a plain lookup would find and then
  // call. The cast on the next line relies on this check.
  if (!item || !Object.hasOwn(ROWS, item.type)) return null
  const row = ROWS[item.type as KnownRuntimeItemType](item, { threadId, ...state })
  // The suffix covers both `user_message` and `assistant_message`.
  return item.type === 'reasoning' || item.type.endsWith('_message') ? (
    row
  ) : (
    <ToolCallEnterAnimation item={item}>{row}</ToolCallEnterAnimation>
  )
}

/**
 * These are called as plain functions during the render of `ItemRow`, not mounted as components.
 * They must not use hooks themselves, because the hooks would then belong to `ItemRow` and change
 * with the item's type.
 */
type DrawRow = (item: RuntimeItem, props: Omit<Props, 'entry'>) => ReactNode

const drawStep: DrawRow = (item) => <ActivityRow item={item} />
const drawToolResult: DrawRow = (item, { threadId }) => <ToolResultRow item={item} threadId={threadId} />
/**
 * For types without a row. They still need an entry, because the table's type demands one for each
 * known type.
 */
const drawNothing = () => null

/** The row for each type of item. `itemPlaces.ts` decides which types a conversation shows. */
const ROWS: Record<KnownRuntimeItemType, DrawRow> = {
  user_message: (item, { threadId, checkpointRevert }) => (
    <UserMessageItemRow threadId={threadId} item={item} checkpointRevert={checkpointRevert} />
  ),
  // A payload that doesn't fit the schema gives a card with no questions instead of an error.
  question_answer: ({ payload }, { checkpointRevert }) => (
    <QuestionAnswersCard
      questions={QuestionAnswerRecordSchema.safeParse(payload).data?.questions ?? []}
      checkpointRevert={checkpointRevert}
    />
  ),
  assistant_message: (item, { threadId, isTurnActive }) => (
    <AssistantMessageRow threadId={threadId} item={item} isTurnActive={isTurnActive} />
  ),
  // Takes `isReasoningLive`, not the entry's general `isLive`.
  reasoning: (item, { isReasoningLive }) => <ReasoningRow item={item} isLive={isReasoningLive} />,
  plan: (item) => <PlanStepsRow item={item} />,
  error: (item, { threadId }) => <FailureRow threadId={threadId} item={item} />,
  provider_handoff: (item, { threadId }) => <ProviderHandoffRow threadId={threadId} item={item} />,
  model_switch: (item, { threadId }) => <ModelSwitchRow threadId={threadId} item={item} />,
  command_execution: drawStep,
  file_change: drawStep,
  web_search: drawStep,
  tool_call: drawToolResult,
  mcp_tool_call: drawToolResult,
  dynamic_tool_call: drawToolResult,
  image_view: drawToolResult,
  goal: drawNothing,
  pending_request: drawNothing,
}
