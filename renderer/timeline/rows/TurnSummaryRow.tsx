import type { CompletedTurn } from '../../state/conversation/items/types.ts'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { ForkFromTurnButton } from './ForkFromTurnButton.tsx'
import { elapsedText } from './liveStatus.tsx'
import { LINE } from './RowLine.tsx'

/** The line at the end of a turn. An answer shows the same in its own last line. */
export function TurnSummaryRow({ threadId, record }: { threadId: string; record: CompletedTurn }) {
  const { anchorItemId } = record
  if (!anchorItemId || readRuntimeItem(threadId, anchorItemId)?.type === 'assistant_message') return null
  return (
    <div className={`${LINE} mt-[8px] tabular-nums`}>
      {elapsedText(record)}
      <ForkFromTurnButton threadId={threadId} itemId={anchorItemId} />
    </div>
  )
}
