/*
 * Fills `MobileComposeDock` with a thread's content and tells the pane around it how much room the
 * dock takes. The chips row is hidden while the composer is expanded, and the summary is mounted
 * only while it is collapsed, next to the children, which stay in both states. Height changes come
 * back from the dock and go out in two ways: as a CSS property on the pane and through
 * `onInsetChange`.
 */
import type { ReactNode } from 'react'
import type { ComposerControl } from '../../../composer/types.ts'
import { isThreadAtWork } from '../../../contracts/records/threads/thread.ts'
import { t } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useSettledPendingSteer } from '../../docks/followUps/useSettledPendingSteer.ts'
import { ThreadActionDocks } from '../../docks/ThreadActionDocks.tsx'
import type { DockSurroundings } from '../dockSurroundings.ts'
import { ThreadNotice } from '../notices/ThreadNotice.tsx'
import { ComposerChipsRow } from './ComposerChipsRow.tsx'
import { MobileComposeDock } from './MobileComposeDock.tsx'
import { ThreadComposeSummary } from './ThreadComposeSummary.tsx'

type Props = {
  surroundings: DockSurroundings
  isExpanded: boolean
  hasContent: boolean
  controls: readonly ComposerControl[]
  notice: ReactNode
  onExpandedChange: (isExpanded: boolean) => void
  onInsetChange: ((pixels: number) => void) | undefined
  children: ReactNode
}

/**
 * A thread's composer on a phone. Above it are only notices, messages that wait for the agent, and requests
 * that wait for the user. Everything else is a chip that opens a panel.
 */
export function ThreadMobileComposeDock({ surroundings, isExpanded, children, ...props }: Props) {
  const { thread } = surroundings
  // Selects this thread's entry alone, so a change to another thread's entry causes no render
  // here.
  const pendingSteer = useSettledPendingSteer(useAppStore((state) => state.pendingSteerByThreadId[thread.id]))

  function handleHeightChange(height: number, dock: HTMLElement) {
    // A dock outside a thread pane reports nothing: neither the property nor the inset is updated.
    const pane = dock.closest<HTMLElement>('[data-quorvane-thread-pane]')
    if (!pane) return
    pane.style.setProperty('--m-thread-bubble-height', `${height}px`)
    const scroller = pane.querySelector('[data-quorvane-chat-scroller]') ?? pane
    // The inset is the part of the scroller that lies below the dock's top edge. With the
    // scroller's bottom at 800 and the dock's top at 690.5, that is 109.5, rounded up to 110 so
    // that no fraction of a pixel stays covered. A dock that starts below the scroller would give
    // a negative number, hence the lower limit of 0.
    props.onInsetChange?.(
      Math.max(0, Math.ceil(scroller.getBoundingClientRect().bottom - dock.getBoundingClientRect().top)),
    )
  }

  return (
    <MobileComposeDock
      dockClassName="m-thread-compose-dock"
      keyboardKey={thread.id}
      expanded={isExpanded}
      focusOnExpand
      showsBehind
      scrimLabel={t('Close the composer')}
      collapsedTapLabel={t('Write a message')}
      inputHasContent={props.hasContent}
      working={isThreadAtWork(thread)}
      onExpandedChange={props.onExpandedChange}
      onDockHeightChange={handleHeightChange}
      aboveBubble={
        <>
          <ComposerChipsRow {...surroundings} hidden={isExpanded} />
          <div className="m-thread-action-docks">
            <ThreadNotice thread={thread} />
            <ThreadActionDocks {...surroundings} pendingSteer={pendingSteer} />
            {props.notice}
          </div>
        </>
      }
    >
      {children}
      {!isExpanded && <ThreadComposeSummary {...surroundings} controls={props.controls} />}
    </MobileComposeDock>
  )
}
