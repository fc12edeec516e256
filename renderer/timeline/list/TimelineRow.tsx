/*
 * Renders one row of the conversation: a heading where the speaker changes, the entry itself, and
 * below it the summary of a completed turn and any fork boundary. Store selectors decide whether
 * there is a summary and whether the user can revert to this row. Height changes go the other way:
 * the entry and the effect below report them through `useRowMeasurement` and `measurer`, so that
 * the list can reposition its rows.
 */
import { useLayoutEffect, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { completedTurnOfEntry } from '../../state/conversation/projection/finalAnswers.ts'
import { entryItemIds, type TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { selectCanRevertTo } from '../revert/checkpointItems.ts'
import { ForkBoundaryRow } from '../rows/forkRows.tsx'
import { AgentHeading, SpeakerHeading } from '../rows/speakerHeadings.tsx'
import { RowErrorBoundary } from '../rows/RowErrorBoundary.tsx'
import { TimelineEntryView } from '../rows/TimelineEntryView.tsx'
import { TurnSummaryRow } from '../rows/TurnSummaryRow.tsx'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { useRowMeasurement, type RowMeasurer } from './useRowMeasurement.ts'

type Props = {
  threadId: string
  entry: TimelineEntry
  index: number
  isLastEntry: boolean
  /** Whether this is the first row that the agent adds after a message of the user. */
  beginsAnswer: boolean
  isTurnActive: boolean
  /**
   * Unlike `isLastEntry`, this doesn't depend on the list's `markTailAsLive`, so it can be true
   * while `isLastEntry` is false.
   */
  isReasoningLive: boolean
  measurer: RowMeasurer
  canRevertCheckpoints: boolean
  onRequestRevert: (checkpointItemId: string, userItemId: string) => void
}

export const TimelineRow = memo(function TimelineRow(props: Props) {
  const { threadId, entry, index, isLastEntry, measurer, canRevertCheckpoints, onRequestRevert } = props
  const { rowElementRef, remeasureRow, scheduleLiveMeasure } = useRowMeasurement(
    entry.id,
    isLastEntry,
    measurer,
  )
  const isPrompt = readRuntimeItem(threadId, entry.id)?.type === 'user_message'

  // `useShallow` keeps the previous result while its fields are equal, so a newly built but equal
  // record doesn't render the row again.
  const turn = useAppStore(useShallow((state) => completedTurnOfEntry(state, threadId, entry)))
  const hasTurn = turn !== undefined
  // The summary adds height that the entry doesn't report. Depending on `hasTurn` instead of
  // `turn` avoids another measurement when only the record's content changes.
  useLayoutEffect(() => {
    if (!hasTurn) return
    measurer.onVirtualizerLayoutChange()
    scheduleLiveMeasure()
  }, [hasTurn, measurer, scheduleLiveMeasure])

  const canRevert = useAppStore(
    (state) => canRevertCheckpoints && isPrompt && selectCanRevertTo(state, threadId, entry.id),
  )
  // The entry passes only the checkpoint's ID; the ID of this prompt is added here. `null` means
  // that the row offers no revert.
  const checkpointRevert = useMemo(
    () =>
      canRevert ? { itemId: entry.id, onRequestRevert: (id: string) => onRequestRevert(id, entry.id) } : null,
    [canRevert, entry.id, onRequestRevert],
  )

  // `isPrompt` is tested first because `beginsAnswer` looks only at the position: it is also true
  // for a prompt at index 0, which must get the user's heading.
  return (
    <div
      ref={rowElementRef}
      data-chat-virtual-row="true"
      data-index={index}
      data-item-id={entry.id}
      className="mx-auto w-full max-w-conversation px-[16px]"
    >
      {isPrompt ? (
        <SpeakerHeading name={t('You')} />
      ) : (
        props.beginsAnswer && <AgentHeading threadId={threadId} />
      )}
      <div className={`group/checkpoint flow-root w-full ${isPrompt ? 'pt-4 pb-3' : 'pb-[8px]'}`}>
        <RowErrorBoundary threadId={threadId} entry={entry}>
          <TimelineEntryView
            threadId={threadId}
            entry={entry}
            isLive={isLastEntry && props.isTurnActive}
            isTurnActive={props.isTurnActive}
            isReasoningLive={props.isReasoningLive}
            checkpointRevert={checkpointRevert}
            onHeightChange={remeasureRow}
            onVirtualizerLayoutChange={measurer.onVirtualizerLayoutChange}
          />
        </RowErrorBoundary>
        {turn && <TurnSummaryRow threadId={threadId} record={turn} />}
        <ForkBoundaryRow threadId={threadId} itemIds={entryItemIds(entry)} />
      </div>
    </div>
  )
})
