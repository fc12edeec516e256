import { useRef } from 'react'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useKeyboardOffset } from '../../shell/phone/useKeyboardOffset.ts'
import { useThread } from '../../state/selectors/records.ts'
import { useComposerBubbleSlotStore } from '../../timeline/list/useComposerBubbleSlotStore.ts'
import { TerminalAccessoryKeys } from '../../terminal/panels/TerminalAccessoryKeys.tsx'
import { ThreadComposeDock } from '../compose/ThreadComposeDock.tsx'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import type { TerminalHandle, ThreadBodyProps } from './paneProps.ts'
import { ThreadStatusLabel } from './status/ThreadStatusLabel.ts'
import { ThreadTerminalHost } from './ThreadTerminalHost.tsx'
import { useIsCreatingWorktree } from './useIsCreatingWorktree.ts'
import { useResumeAfterHostRestart } from './useResumeAfterHostRestart.ts'
import { useThreadDockState } from './useThreadDockState.ts'

export function ThreadTerminalBody({
  onTerminalResize,
  ...body
}: ThreadBodyProps & { onTerminalResize: (size: TerminalSize) => void }) {
  const { threadId, hidden } = body
  const thread = useThread(threadId) ?? body.fallbackThread
  const terminal = useRef<TerminalHandle>(null)
  useResumeAfterHostRestart(thread, !hidden)
  const isCreatingWorktree = useIsCreatingWorktree(threadId)
  // The panels above the composer are the only place that says why a terminal couldn't start.
  const docks = useThreadDockState(threadId)
  const bubblesHeight = useComposerBubbleSlotStore((state) => state.rowHeight[threadId])
  const isTouch = useCoarseInput()
  const isCompact = useCompactLayout()
  // Only a phone needs this offset, because a tablet's window already ends above the on-screen keyboard.
  const { liftOffset } = useKeyboardOffset(isCompact)
  return (
    <>
      <div
        className="m-thread-terminal relative flex flex-1 flex-col px-3"
        style={{ minHeight: bubblesHeight ?? 0, marginBottom: liftOffset > 0 ? liftOffset : undefined }}
      >
        <div className="min-h-0 flex-1">
          <ThreadTerminalHost
            ref={terminal}
            threadId={threadId}
            status={thread.status}
            hidden={hidden}
            onTerminalResize={onTerminalResize}
          />
        </div>
        {isTouch && thread.status !== 'inactive' && (
          // Leave room for the floating button that opens the list of changed files.
          <div className={isCompact ? '' : 'pe-24'}>
            <TerminalAccessoryKeys terminalId={threadId} />
          </div>
        )}
        {thread.status === 'launching' && (
          <div role="status" className="absolute inset-0 flex items-center justify-center gap-2 text-muted">
            <PixelLoader />
            {isCreatingWorktree ? t('Creating the worktree') : ThreadStatusLabel(thread, t)}
          </div>
        )}
      </div>
      <ThreadComposeDock {...body} docks={docks} terminalPaneRef={terminal} />
    </>
  )
}
