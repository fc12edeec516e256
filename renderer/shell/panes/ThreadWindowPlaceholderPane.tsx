/*
 * Fills a thread's pane while its conversation is open in another window, and offers to focus or
 * close that window. Both buttons call the host asynchronously, and a rejected call goes to
 * `reportCommandFailure`. When bringing the thread back, the composer is asked to take focus only
 * after the host has closed the window. The root element also goes to the pane drag hook under the
 * thread's id, and drop indicators are drawn over it.
 */
import { AppWindow, X } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThread } from '../../state/selectors/records.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { usePaneDropIndicator } from '../drag/dragState.ts'
import { PaneDropIndicators } from '../drag/PaneDropIndicators.tsx'
import { usePaneDragTarget } from '../drag/usePaneDragTarget.ts'

/** Shown in the pane of a thread that is open in a separate window. */
export function ThreadWindowPlaceholderPane({
  threadId,
  onClose,
}: {
  threadId: string
  onClose: () => void
}) {
  const thread = useThread(threadId)
  const { paneElementRef } = usePaneDragTarget({ paneId: threadId, handleRendered: false })
  const dropIndicator = usePaneDropIndicator(threadId)
  // A missing thread record renders nothing. This return must stay below the hooks, because React
  // needs the same hooks in the same order on each render, also when the record appears or
  // disappears.
  if (!thread) return null
  const show = () => callHost('focusThreadWindow', threadId).catch(reportCommandFailure)
  /**
   * Closes the thread's separate window, and focuses the composer here, so that the user can go on typing.
   */
  const bringBack = () =>
    callHost('closeThreadWindow', threadId).then(
      () => useAppStore.getState().requestComposerFocus(threadId),
      reportCommandFailure,
    )
  return (
    <div
      ref={paneElementRef}
      data-quorvane-thread-window-placeholder=""
      className="relative flex h-full flex-col"
    >
      <div className="quorvane-window-drag flex h-toolbar shrink-0 items-center justify-end px-2">
        <IconButton data-quorvane-thread-close="" label={t('Close thread')} onPress={onClose}>
          <X />
        </IconButton>
      </div>
      <EmptyState
        icon={AppWindow}
        title={<span className="block truncate">{thread.title}</span>}
        description={t('This thread is open in its own window.')}
      >
        <Button onPress={show}>{t('Show window')}</Button>
        <Button variant="secondary" onPress={bringBack}>
          {t('Bring back here')}
        </Button>
      </EmptyState>
      <PaneDropIndicators dropIndicator={dropIndicator} />
    </div>
  )
}
