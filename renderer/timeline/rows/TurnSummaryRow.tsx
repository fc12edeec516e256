import type { CompletedTurn } from '../../threads/runtime/types.ts'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { ForkFromTurnButton } from './ForkFromTurnButton.tsx'
import { elapsedText } from './liveStatus.tsx'
import { LINE } from './RowLine.tsx'

/** The line that closes a turn. */
export function TurnSummaryRow({ threadId, record }: { threadId: string; record: CompletedTurn }) {
  const { anchorItemId } = record
  const elapsed = elapsedText(record.startedAt, record.endedAt)
  // An answer has that button among its own.
  const canFork =
    anchorItemId !== null && readRuntimeItem(threadId, anchorItemId)?.type !== 'assistant_message'
  if (!elapsed && !canFork) return null
  return (
    <div className={`${LINE} mt-[8px] tabular-nums`}>
      {elapsed}
      {canFork && <ForkFromTurnButton threadId={threadId} itemId={anchorItemId} />}
    </div>
  )
}
