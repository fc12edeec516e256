import type { CompletedTurn } from '../../state/conversation/items/types.ts'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { ForkFromTurnButton } from './ForkFromTurnButton.tsx'
import { elapsedText } from './liveStatus.tsx'
import { LINE } from './RowLine.tsx'

/**
 * Shows how long a turn took, and a button to fork the thread from there. Not used below an answer, which
 * shows both itself.
 */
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
