import { useThreadRight } from '../../projects/machines/useHostRight.ts'
import { LegendList, type LegendListRef } from '@legendapp/list/react'
import {
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  type WheelEvent,
} from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { CheckpointRevertDialog, type CheckpointGuard } from '../revert/CheckpointRevertDialog.tsx'
import type { CheckpointActions } from '../revert/createCheckpointReverter.ts'
import { useCheckpointRevert } from '../revert/useCheckpointRevert.ts'
import { SeenItemsProvider } from '../rows/seenItems.tsx'
import { isTouchDevice, prefersReducedMotion } from '../scroll/scrollGeometry.ts'
import type { StartReached } from './createUnderfilledHistoryProbe.ts'
import * as limits from './limits.ts'
import { selectLiveTailIndex, timelineRowRecycleKey } from './rowKeys.ts'
import { TimelineRow } from './TimelineRow.tsx'
import { timelineRowFixedHeight } from './timelineRowFixedHeight.ts'
import { useHistoryStartPaging } from './useHistoryStartPaging.ts'
import {
  ANCHOR_POSITION_PROPERTY,
  useAnchorPositionVariable,
  usePromptScrollAnchor,
} from './usePromptScrollAnchor.ts'
import type { RowMeasurer } from './useRowMeasurement.ts'
import { useSelectedRows } from './useSelectedRows.ts'
import { useStableCallback } from './useStableCallback.ts'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { measuredKeysOf, useTimelineRowSizeCache } from './useTimelineRowSizeCache.ts'
import { useTouchScrollFlag } from './useTouchScrollFlag.ts'

/**
 * Scrolls to a row. The promise resolves once the row is in place. Until then, the list returns to the row if
 * something else scrolls the view.
 */
export type ScrollToIndex = (
  index: number,
  options?: { align?: 'start' | 'center' | 'end'; animated?: boolean },
) => Promise<unknown> | undefined

export type ConversationTimelineListProps = {
  threadId: string
  entries: readonly TimelineEntry[]
  isTurnActive?: boolean
  markTailAsLive?: boolean
  setScrollContainer?: (element: HTMLElement | null) => void
  scrollContentRef?: RefObject<HTMLElement | null>
  onContentHeightChange?: () => void
  onVirtualizerLayoutChange?: () => void
  onLiveVirtualizerLayoutChange?: () => void
  onInitialLayoutReady?: () => void
  onNewPrompt?: () => void
  onPromptScrollWrite?: (scrollTop: number) => void
  registerVirtualScrollToBottom?: (scrollToEnd: (() => void) | null) => void
  registerScrollToIndex?: (scrollToIndex: ScrollToIndex | null) => void
  scrollClassName?: string
  scrollStyle?: CSSProperties
  contentClassName?: string
  header?: ReactNode
  footer?: ReactNode
  emptyContent?: ReactNode
  onWheelCapture?: (event: WheelEvent) => void
  onPointerDownCapture?: (event: PointerEvent) => void
  onKeyDownCapture?: (event: KeyboardEvent) => void
  /** Loads older history. Without it, the list never asks for any. */
  onStartReached?: StartReached
  drawDistance?: number
  /** Space at the end, for a composer that overlaps the list. */
  bottomInset?: number
  /**
   * Whether the user can revert the thread to one of its messages. False for a list that shows only a part of
   * the thread. Such a list also doesn't scroll to new prompts, because it may not contain them.
   */
  canRevertCheckpoints?: boolean
  checkpointGuard?: CheckpointGuard
  checkpointActions?: CheckpointActions
  projectLocation?: ProjectLocation
  /**
   * If true, rows of images are measured instead of getting a calculated height. This also disables the cache
   * of row heights.
   */
  measureInlineImageRows?: boolean
}

const FOLLOW_THE_END = {
  animated: false,
  on: { dataChange: true, footerLayout: true, itemLayout: true, layout: true },
}
const CONTENT_STYLE = {
  paddingBottom: limits.CONTENT_BOTTOM_PADDING,
  minHeight: `calc(var(${ANCHOR_POSITION_PROPERTY}, 0px) + 100%)`,
}
const VIEW_POSITIONS = { start: 0, center: 0.5, end: 1 }
const KEYS_UP = new Set(['ArrowUp', 'PageUp', 'Home'])
const createKeyOf =
  () =>
  ({ id }: TimelineEntry) =>
    id

/** The rows of a conversation. Only those near the view are rendered. */
export function ConversationTimelineList(props: ConversationTimelineListProps) {
  return (
    <SeenItemsProvider key={props.threadId} threadId={props.threadId}>
      <TimelineList {...props} />
    </SeenItemsProvider>
  )
}

function TimelineList(props: ConversationTimelineListProps) {
  const {
    threadId,
    entries,
    isTurnActive = false,
    markTailAsLive = true,
    canRevertCheckpoints = true,
  } = props
  const { measureInlineImageRows = false, onStartReached } = props
  const offersReverts = useThreadRight(threadId, 'session:operate') && canRevertCheckpoints
  const context = useItemMarkdownContext()
  const { list, listRef, scroller, content, attachList } = useListInstance(props)
  // Give each list its own function. The list library keeps a list's rendered elements in memory as long as
  // its `keyExtractor` exists, so a shared function would keep those of every conversation that was ever
  // open.
  const [keyOf] = useState(createKeyOf)
  const ownEntries = useMemo(() => [...entries], [entries])
  const header = useRef<HTMLDivElement>(null)

  const anchoredScrollTop = useStableCallback((key: string) => {
    const position = list?.getState().positionByKey(key)
    if (position === undefined || !Number.isFinite(position)) return undefined
    return Math.max(0, position + (header.current?.offsetHeight ?? 0) - limits.PROMPT_ANCHOR_OFFSET)
  })
  const { onNewPrompt, onPromptScrollWrite } = props
  const anchor = usePromptScrollAnchor({
    threadId,
    entries,
    list,
    scroller,
    isEnabled: canRevertCheckpoints,
    anchoredScrollTop,
    onNewPrompt,
    onPromptScrollWrite,
  })
  useAnchorPositionVariable(anchor.anchorKey, list, content, anchoredScrollTop)

  const paging = useHistoryStartPaging({
    threadId,
    oldestEntry: entries[0],
    scroller,
    onStartReached,
    onContentHeightChange() {
      if (!anchor.newPromptReady) (props.onContentHeightChange ?? context?.onContentHeightChange)?.()
    },
  })
  const { notifyContentHeight } = paging
  useLayoutEffect(
    () => list?.getState().listen('totalSize', notifyContentHeight),
    [list, notifyContentHeight],
  )

  useTimelineRowSizeCache(threadId, entries, measureInlineImageRows ? null : list, scroller)
  useScrollOperations(list, props)
  const isTouchScrolling = useTouchScrollFlag(scroller)
  const keepInPlace = useMemo(() => ({ data: true, size: !isTouchScrolling }), [isTouchScrolling])
  const selectedRows = useSelectedRows(threadId, entries, scroller, !canRevertCheckpoints)
  const revert = useCheckpointRevert(threadId, props)
  const measurer = useRowMeasurer(listRef, props)

  const drawDistance =
    props.drawDistance ?? (isTouchDevice() ? limits.TOUCH_DRAW_DISTANCE : limits.DRAW_DISTANCE)
  const liveTailIndex = useAppStore((state) => selectLiveTailIndex(state, threadId, entries))
  const placeOf = (index: number) => ({
    threadId,
    isLive: isTurnActive && index === liveTailIndex,
  })
  // The list estimates a row's height from other rows of the same type, and only reports a measured height if
  // it differs. When the estimate for a new prompt was right, the list reported nothing, and the prompt was
  // never scrolled to the top. So each of the last rows has its own type.
  const getItemType = useStableCallback((entry: TimelineEntry, index: number) =>
    index >= ownEntries.length - limits.ROWS_WITHOUT_GUESS
      ? entry.id
      : timelineRowRecycleKey(useAppStore.getState(), entry, index, placeOf(index)),
  )
  const getFixedItemSize = useStableCallback((entry: TimelineEntry, index: number) =>
    timelineRowFixedHeight(
      useAppStore.getState(),
      entry,
      placeOf(index),
      () => scroller?.clientWidth,
      context,
    ),
  )

  return (
    <>
      <LegendList<TimelineEntry>
        ref={attachList}
        data={ownEntries}
        dataKey={threadId}
        keyExtractor={keyOf}
        recycleItems={false}
        // The list renders its rows again when this value changes. It then also checks which rows to render.
        extraData={`${liveTailIndex}:${isTurnActive}:${markTailAsLive}:${offersReverts}:${drawDistance}`}
        renderItem={({ item, index }) => (
          <TimelineRow
            threadId={threadId}
            entry={item}
            index={index}
            beginsAnswer={index === 0 || isPrompt(threadId, entries[index - 1])}
            isLastEntry={markTailAsLive && index === liveTailIndex}
            isTurnActive={isTurnActive}
            isReasoningLive={isTurnActive && index === liveTailIndex}
            measurer={measurer}
            canRevertCheckpoints={offersReverts}
            onRequestRevert={revert.requestRevert}
          />
        )}
        getItemType={getItemType}
        getFixedItemSize={measureInlineImageRows ? undefined : getFixedItemSize}
        estimatedItemSize={limits.ESTIMATED_ROW_HEIGHT}
        drawDistance={drawDistance}
        alwaysRender={selectedRows && { keys: selectedRows }}
        initialScrollAtEnd
        maintainScrollAtEnd={anchor.anchoredEndSpace || anchor.newPromptReady ? false : FOLLOW_THE_END}
        maintainScrollAtEndThreshold={0}
        maintainVisibleContentPosition={keepInPlace}
        anchoredEndSpace={anchor.anchoredEndSpace}
        contentInsetEndAdjustment={props.bottomInset}
        onStartReached={onStartReached && paging.handleStartReached}
        onStartReachedThreshold={limits.START_REACHED_THRESHOLD}
        onLoad={() => {
          notifyContentHeight()
          props.onInitialLayoutReady?.()
        }}
        ListHeaderComponent={props.header ? <div ref={header}>{props.header}</div> : null}
        ListFooterComponent={props.footer ? <div className="pb-[8px]">{props.footer}</div> : null}
        ListEmptyComponent={props.emptyContent ? <div>{props.emptyContent}</div> : null}
        className={`text-chat outline-none ${props.scrollClassName ?? ''}`}
        style={{ width: '100%', height: '100%', overflowX: 'hidden', ...props.scrollStyle }}
        contentContainerClassName={props.contentClassName}
        contentContainerStyle={CONTENT_STYLE}
        data-quorvane-chat-scroller="true"
        role="region"
        aria-label={t('Conversation')}
        tabIndex={0}
        onKeyDownCapture={(event) => {
          anchor.cancelAnimation()
          props.onKeyDownCapture?.(event)
          if (KEYS_UP.has(event.key)) paging.retryUnderfilledHistory(event)
        }}
        onWheelCapture={(event) => {
          anchor.cancelAnimation()
          props.onWheelCapture?.(event)
          if (event.deltaY < 0) paging.retryUnderfilledHistory(event)
        }}
        onPointerDownCapture={(event) => {
          anchor.cancelAnimation()
          props.onPointerDownCapture?.(event)
        }}
      />
      <CheckpointRevertDialog {...revert.dialog} checkpointGuard={props.checkpointGuard} />
    </>
  )
}

const isPrompt = (threadId: string, entry: TimelineEntry | undefined) =>
  entry !== undefined && readRuntimeItem(threadId, entry.id)?.type === 'user_message'

function useListInstance({ setScrollContainer, scrollContentRef }: ConversationTimelineListProps) {
  // When a hidden conversation is shown again, React passes a new handle of the same list. Keep the first
  // handle, which saves a second render. Also keep the list's element, because the handle of a hidden list
  // can't return it.
  const [known, setKnown] = useState<{ list: LegendListRef; scroller: HTMLElement } | null>(null)
  const listRef = useRef<LegendListRef | null>(null)
  const attachList = useStableCallback((instance: LegendListRef | null) => {
    const scroller = instance?.getScrollableNode()
    const isBack = known !== null && scroller === known.scroller
    listRef.current = isBack ? known.list : instance
    if (instance && scroller && !isBack) setKnown({ list: instance, scroller })
  })
  const { list, scroller } = known ?? { list: null, scroller: null }
  const content = useMemo(
    () => scroller?.querySelector<HTMLElement>('.legend-list-content-container') ?? null,
    [scroller],
  )
  useLayoutEffect(() => {
    content?.setAttribute('data-chat-virtual-size-box', 'true')
    if (scrollContentRef) scrollContentRef.current = content
    if (scroller) setScrollContainer?.(scroller)
  }, [scroller, content, scrollContentRef, setScrollContainer])
  return { list, listRef, scroller, content, attachList }
}

function useScrollOperations(list: LegendListRef | null, props: ConversationTimelineListProps): void {
  const context = useItemMarkdownContext()
  const { registerScrollToIndex, registerVirtualScrollToBottom = context?.registerVirtualScrollToBottom } =
    props
  useLayoutEffect(() => {
    registerVirtualScrollToBottom?.(() => void list?.scrollToEnd({ animated: false }))
    return () => registerVirtualScrollToBottom?.(null)
  }, [list, registerVirtualScrollToBottom])

  const count = props.entries.length
  useLayoutEffect(() => {
    registerScrollToIndex?.((index, { align = 'center', animated = false } = {}) => {
      if (index < 0 || index >= count) return undefined
      const viewPosition = VIEW_POSITIONS[align]
      return list?.scrollToIndex({ index, viewPosition, animated: animated && !prefersReducedMotion() })
    })
    return () => registerScrollToIndex?.(null)
  }, [list, count, registerScrollToIndex])
}

function useRowMeasurer(
  listRef: RefObject<LegendListRef | null>,
  props: ConversationTimelineListProps,
): RowMeasurer {
  const announce = useStableCallback((isLive: boolean) =>
    (isLive ? props.onLiveVirtualizerLayoutChange : props.onVirtualizerLayoutChange)?.(),
  )
  return useMemo(() => {
    const readMeasuredRowHeight = (key: string) => listRef.current?.getState().sizes.get(key)
    return {
      readMeasuredRowHeight,
      onVirtualizerLayoutChange: () => announce(false),
      remeasureElement(key, element, isLive = false, size) {
        const list = listRef.current
        if (!list) return undefined
        const { height, width } = size ?? { height: element.offsetHeight, width: element.offsetWidth }
        measuredKeysOf(list).add(key)
        // Skip a height that the list already knows, because it also measures its rows itself.
        if (!isLive || !(Math.abs(height - (readMeasuredRowHeight(key) ?? Number.NaN)) < 1)) {
          announce(isLive)
          list.setItemSize(key, { height, width })
        }
        return list.getState()
      },
    }
  }, [listRef, announce])
}
