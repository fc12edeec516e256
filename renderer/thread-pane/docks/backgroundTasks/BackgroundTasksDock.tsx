/*
 * Renders the panel for a thread's visible background tasks, and nothing when there are none. The
 * tasks come from a hook keyed by thread, while the collapsed flag is a single value in the dock
 * store, read and written without a thread id. The header buttons write to that store, and the
 * change returns through the hooks as a new render. Each task gets its own row, whose key includes
 * the start time and action, so a change in those remounts the row.
 */
import { Activity, X } from 'lucide-react'
import { t } from '../../../frame/text/t.ts'
import {
  useBackgroundTasksDockStore,
  useVisibleBackgroundTasks,
} from '../../../state/docks/useBackgroundTasksDockStore.ts'
import type { ThreadDockPlacement } from '../kit/dockContexts.tsx'
import { ThreadDock } from '../kit/ThreadDock.tsx'
import { ThreadDockCountBadge, ThreadDockHeader } from '../kit/ThreadDockHeader.tsx'
import { ThreadDockCollapseButton, ThreadDockIconButton } from '../kit/ThreadDockIconButton.tsx'
import { ThreadDockList } from '../kit/ThreadDockList.tsx'
import { SubAgentDockPlacementToggle } from '../SubAgentDockPlacementToggle.tsx'
import { BackgroundTaskRow } from './BackgroundTaskRow.tsx'

type Props = {
  threadId: string
  placement: ThreadDockPlacement
  showPlacementToggle?: boolean
  onDismiss?: () => void
}

/** The tasks that the agent has left running. Collapsed, it shows the latest one. */
export function BackgroundTasksDock({ threadId, placement, showPlacementToggle, onDismiss }: Props) {
  const tasks = useVisibleBackgroundTasks(threadId)
  const canCollapse = tasks.length > 1
  // The stored flag counts only with two or more tasks, so a single task never hides behind a
  // collapse button. The store hook stands on the left of `&&` because it must run on every
  // render, whatever the number of tasks. Collapsed, the list is cut with `slice(-1)`: of tasks a,
  // b and c only c remains, which relies on the latest task being last.
  const collapsed = useBackgroundTasksDockStore((state) => state.collapsed) && canCollapse
  if (tasks.length === 0) return null

  const isCard = placement === 'right'
  const title = t('Background tasks')
  const toggle = () => useBackgroundTasksDockStore.getState().setCollapsed(!collapsed)
  // Gives the store the full list from this render, including the tasks that a collapsed list
  // leaves out.
  function dismiss() {
    useBackgroundTasksDockStore.getState().dismiss(threadId, tasks)
    onDismiss?.()
  }
  const collapseButton = canCollapse && (
    <ThreadDockCollapseButton
      collapsed={collapsed}
      label={collapsed ? t('Show all tasks') : t('Show only the latest task')}
      onPress={toggle}
    />
  )
  return (
    <ThreadDock
      placement={placement}
      collapsed={collapsed}
      ariaLabel={title}
      className="[--dock-list-height:min(18rem,45dvh_-_3rem)]"
    >
      <ThreadDockHeader
        icon={Activity}
        title={title}
        countLabel={!isCard && tasks.length}
        collapse={isCard && canCollapse ? { collapsed, onToggle: toggle } : undefined}
        actions={
          <>
            {showPlacementToggle && <SubAgentDockPlacementToggle placement={placement} />}
            {!isCard && collapseButton}
            <ThreadDockIconButton
              label={t('Hide the background tasks')}
              tooltip={t('Hide. The tasks keep running.')}
              onPress={dismiss}
            >
              <X />
            </ThreadDockIconButton>
            {isCard && collapseButton}
          </>
        }
      >
        {isCard && <ThreadDockCountBadge>{tasks.length}</ThreadDockCountBadge>}
      </ThreadDockHeader>
      <ThreadDockList placement={placement} gap="px">
        {tasks.slice(collapsed ? -1 : 0).map((task) => (
          <BackgroundTaskRow
            key={JSON.stringify([
              threadId,
              task.taskId,
              task.startedAt,
              task.stopAction ?? task.outputAction,
            ])}
            threadId={threadId}
            task={task}
            placement={placement}
          />
        ))}
      </ThreadDockList>
    </ThreadDock>
  )
}
