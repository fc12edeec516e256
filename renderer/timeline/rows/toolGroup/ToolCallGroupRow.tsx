/*
 * Renders a run of steps as a summary button with an expandable body. The stored items first pass
 * through shownItems, and its result feeds the summary, the failure count and the body alike. The
 * body is either one view of edits to a single file or a StepList of folded entries. Unless the
 * user has chosen otherwise, it is open only while the group is live and holds more than edits. A
 * toggle tells the parent before the layout changes, and an effect reports the new height
 * afterwards.
 */
import { Brain } from 'lucide-react'
import { Fragment, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { AnimatedNumber } from '../../../frame/controls/AnimatedNumber.tsx'
import { DiffStatChip } from '../../../frame/controls/DiffStatChip.tsx'
import { t } from '../../../frame/text/t.ts'
import {
  editOnlySummary,
  groupSameFileEdits,
  summarizeActivityCategories,
  type ActivitySection,
  type FoldedEntry,
} from '../../../state/conversation/projection/tools/activitySummary.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { useRuntimeItems } from '../../useRuntimeItem.ts'
import { ReasoningRow } from '../ReasoningRow.tsx'
import { LINE, LINE_BODY, LineButton, LineIcon, LineSeparator, RowOpenContext } from '../RowLine.tsx'
import { ToolCallEnterAnimation, useMarkItemsSeen } from '../seenItems.tsx'
import { ShimmerLabel } from '../ShimmerLabel.tsx'
import { ActivityRow } from '../tools/ActivityRow.tsx'
import { hasFailedByItself } from '../tools/rowModels.ts'
import { toolIcons } from '../tools/toolIcons.ts'
import { FailureMark, ToolRowRightLabel } from '../tools/ToolRowFrame.tsx'
import { SameFileEditsBody, SameFileEditsRow, SameFileEditsSummary } from './SameFileEdits.tsx'
import { useToolGroupSlideAnimation } from './useToolGroupSlideAnimation.ts'

/**
 * Counts folded entries, not items: 12 items that fold into 8 entries still fit.
 */
const WINDOW_ROWS = 8

type Props = {
  threadId: string
  itemIds: readonly string[]
  isLive: boolean
  isReasoningLive: boolean
  onHeightChange: () => void
  onVirtualizerLayoutChange: () => void
}

/**
 * Shows a series of small steps as one line. While the agent is working on them, the latest steps are listed
 * below.
 */
export function ToolCallGroupRow(props: Props) {
  const { threadId, itemIds, isLive, isReasoningLive, onHeightChange, onVirtualizerLayoutChange } = props
  const stored = useRuntimeItems(threadId, itemIds)
  // shownItems copies each item whose state it changes, so without this memo every render would
  // hand the rows new objects for unchanged steps.
  const items = useMemo(() => shownItems(stored, isLive, isReasoningLive), [stored, isLive, isReasoningLive])
  const { editOnly, sameFile } = editOnlySummary(items)
  useMarkItemsSeen(itemIds)

  // Whether the user has expanded or collapsed this group. Reset once the agent goes on to something else or
  // its turn ends, which collapses the group.
  const [choice, setChoice] = useState<{ isLive: boolean; isExpanded?: boolean }>({ isLive })
  // Setting state while rendering makes React render again before anything is shown, so the
  // outdated choice never reaches the screen. The comparison ends the loop, because the new state
  // holds the current isLive. A choice survives the change to live, but not the change back.
  if (choice.isLive !== isLive) setChoice({ isLive, isExpanded: isLive ? choice.isExpanded : undefined })
  const isExpanded = choice.isExpanded ?? (isLive && !editOnly)
  // Starts at the first value, so mounting reports nothing. Later changes are reported before the
  // browser paints, whether they come from a click or from the default changing.
  const reported = useRef(isExpanded)
  useLayoutEffect(() => {
    if (reported.current !== isExpanded) onHeightChange()
    reported.current = isExpanded
  }, [isExpanded, onHeightChange])

  // Has to come after the hooks, because React needs the same hooks in the same order on every
  // render.
  if (items.length === 0) return null
  const failures = items.filter((item) => hasFailedByItself(item)).length
  function toggle(): void {
    // Runs while the old layout is still in the DOM. The effect above calls onHeightChange once
    // the new one is committed.
    onVirtualizerLayoutChange()
    setChoice({ isLive, isExpanded: !isExpanded })
  }
  return (
    <div>
      <LineButton isExpanded={isExpanded} onClick={toggle}>
        {sameFile ? (
          <SameFileEditsSummary summary={sameFile} />
        ) : (
          <span className="flex min-w-0 flex-wrap items-center gap-x-2">
            {summarizeActivityCategories(items).map((section, index) => (
              <Fragment key={section.category}>
                {index > 0 && <LineSeparator />}
                <ToolGroupSectionLabel section={section} showRunning={!isExpanded} isLive={isLive} />
              </Fragment>
            ))}
          </span>
        )}
        <ToolRowRightLabel>
          {failures > 0 && <FailureMark note={t('{count} failed', { count: failures })} />}
        </ToolRowRightLabel>
      </LineButton>
      {isExpanded && sameFile && (
        <div className={LINE_BODY}>
          <SameFileEditsBody items={items} />
        </div>
      )}
      {isExpanded && !sameFile && <StepList {...props} items={items} canSlide={isLive && !editOnly} />}
    </div>
  )
}

function StepList(props: Props & { items: RuntimeItem[]; canSlide: boolean }) {
  const { items, isLive, canSlide, onVirtualizerLayoutChange } = props
  const all = groupSameFileEdits(items)
  const overflows = all.length > WINDOW_ROWS
  const [wantsAll, setWantsAll] = useState(false)
  // Without this, a list that shrank to 8 entries and grew again would come back fully shown,
  // although its button had disappeared in between.
  if (wantsAll && !overflows) setWantsAll(false)
  // With 11 entries this keeps the last 8, at indexes 3 to 10. With 5 it keeps them all.
  const entries = wantsAll ? all : all.slice(-WINDOW_ROWS)
  const isWindowed = canSlide && overflows && !wantsAll

  const viewportRef = useRef<HTMLDivElement>(null)
  const { wrapRef, onRowOpenChange } = useToolGroupSlideAnimation(entries.map(keyOf), isWindowed, viewportRef)
  // The full list scrolls within a limited height, so move it to its end when it opens and
  // whenever the number of items changes. A row that merely grows doesn't trigger this.
  useLayoutEffect(() => {
    if (isLive && wantsAll) viewportRef.current?.scrollTo({ top: viewportRef.current.scrollHeight })
  }, [isLive, wantsAll, items.length])

  function toggleAll(): void {
    onVirtualizerLayoutChange()
    setWantsAll(!wantsAll)
  }
  return (
    <div className="ms-1.5 border-s border-border ps-2.75">
      {overflows && (
        <button
          type="button"
          aria-expanded={wantsAll}
          className={`${LINE} rounded-sm px-1 hover:text-foreground`}
          onClick={toggleAll}
        >
          {wantsAll ? t('Show less') : t('Show all {count}', { count: all.length })}
        </button>
      )}
      <div ref={wrapRef} className={isWindowed ? 'quorvane-tool-call-group-windowed' : ''}>
        <div ref={viewportRef} className={`px-1 ${wantsAll ? 'max-h-105 overflow-y-auto' : ''}`}>
          <RowOpenContext value={onRowOpenChange}>
            {entries.map((entry) => (
              <ToolCallEnterAnimation key={keyOf(entry)} item={firstItemOf(entry)}>
                {entry.kind !== 'item' ? (
                  <SameFileEditsRow items={entry.items} summary={entry.summary} />
                ) : entry.item.type === 'reasoning' ? (
                  <ReasoningRow item={entry.item} isLive />
                ) : (
                  <ActivityRow item={entry.item} />
                )}
              </ToolCallEnterAnimation>
            ))}
          </RowOpenContext>
        </div>
      </div>
    </div>
  )
}

function ToolGroupSectionLabel(props: { section: ActivitySection; showRunning: boolean; isLive: boolean }) {
  const { section, showRunning, isLive } = props
  const { category, count, label, icon, diffSummary, hasRunning } = section
  return (
    <span className="flex items-center gap-2 whitespace-nowrap">
      <LineIcon icon={category === 'thought' ? Brain : toolIcons[icon]} />
      <span className="tabular-nums">
        {/* Animated digits are too expensive for finished steps. */}
        {isLive ? <AnimatedNumber value={count} /> : count}{' '}
        <ShimmerLabel isRunning={showRunning && hasRunning}>{label}</ShimmerLabel>
      </span>
      {diffSummary && (
        <DiffStatChip animated={isLive} insertions={diffSummary.added} deletions={diffSummary.removed} />
      )}
    </span>
  )
}

/**
 * Relies on a fold having at least one item. Since the first item supplies the key, the key stays
 * the same when later edits join the fold, and the entry isn't mounted anew.
 */
const firstItemOf = (entry: FoldedEntry) => (entry.kind === 'item' ? entry.item : entry.items[0]!)
const keyOf = (entry: FoldedEntry) => firstItemOf(entry).id

/**
 * Marks unfinished steps as completed once the agent has gone on to something else or its turn is over. Only
 * a command may go on running.
 */
function shownItems(items: RuntimeItem[], isLive: boolean, isReasoningLive: boolean): RuntimeItem[] {
  return items.map((item, index) => {
    // With isLive false, a running command stays as it is, but a running tool call becomes
    // completed. Reasoning ignores isLive and may only run as the last item, so a thought followed
    // by another step counts as finished.
    const mayRun =
      item.type === 'reasoning'
        ? isReasoningLive && index === items.length - 1
        : isLive || item.type === 'command_execution'
    return mayRun || item.state === 'completed' ? item : { ...item, state: 'completed' }
  })
}
