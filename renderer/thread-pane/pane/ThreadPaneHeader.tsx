import { ArrowLeftRight, CircleCheck, PictureInPicture, PictureInPicture2, X } from 'lucide-react'
import { ThreadTitleText } from '../../frame/controls/ThreadTitleText.tsx'
import { t } from '../../frame/text/t.ts'
import { RemoteServerChip } from '../../projects/icons/ProjectIcon.tsx'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import {
  hasMacTrafficLights,
  titleBarAreaStyle,
  TRAFFIC_LIGHT_SPACER_CLASS,
} from '../../shell/chrome/titleBar.ts'
import { ThreadDragHandle } from '../../shell/drag/ThreadDragHandle.tsx'
import { useProject } from '../../state/selectors/records.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { canOpenThreadWindows, openThreadWindow, returnThreadToMainWindow } from '../windows/threadWindows.ts'
import type { ThreadPaneProps } from './paneProps.ts'
import { HeaderIconButton } from './status/HeaderIconButton.tsx'
import { ThreadStatusButton } from './status/ThreadStatusButton.tsx'
import { ThreadToolRail } from './toolRail/ThreadToolRail.tsx'
import { useIsCreatingWorktree } from './useIsCreatingWorktree.ts'

type Props = ThreadPaneProps & { alignClass: string; onOpenProviderSwitch: (() => void) | undefined }

export function ThreadPaneHeader(props: Props) {
  const { thread, agentStatus, dragHandleRef, projectName, onOpenProviderSwitch, onMarkDone } = props
  const isWindow = props.surface === 'window'
  const isCompact = useCompactLayout()
  const remote = useProjectRemoteInfo(useProject(thread.projectId))
  const isCreatingWorktree = useIsCreatingWorktree(thread.id)
  const leavesRoom = (isWindow || props.headerNeedsTrafficLightPad) && hasMacTrafficLights()
  const toggleWindow = isWindow ? returnThreadToMainWindow : openThreadWindow
  return (
    <div
      data-quorvane-thread-header
      data-compact={isCompact || undefined}
      className={`flex min-h-toolbar shrink-0 items-center ${isWindow ? 'quorvane-window-drag' : ''}`}
      style={isWindow ? titleBarAreaStyle() : undefined}
    >
      {leavesRoom && <div className={TRAFFIC_LIGHT_SPACER_CLASS} />}
      <div className={`flex w-full max-w-conversation min-w-0 items-center gap-1 px-3 ${props.alignClass}`}>
        <ThreadStatusButton
          threadId={thread.id}
          fallbackThread={thread}
          fallbackAgentKind={thread.agentKind}
          agentLabel={agentStatus?.label}
          agentIcon={agentStatus?.icon}
        />
        {dragHandleRef && <ThreadDragHandle handleRef={dragHandleRef} />}
        <div className="flex min-w-0 flex-1 items-baseline gap-2">
          <Title title={thread.title} />
          {projectName && (
            // A long title must not shrink the project's name to a single letter.
            <span className="max-w-[min(10rem,35%)] shrink-0 truncate text-xs text-muted">{projectName}</span>
          )}
          <span className="flex max-w-1/4 shrink-0 self-center empty:hidden">
            <RemoteServerChip info={remote} />
          </span>
          {props.isWsl && (
            <span className="shrink-0 rounded-sm bg-default-soft px-1 text-2xs text-muted">WSL</span>
          )}
        </div>
        {onOpenProviderSwitch && (
          <HeaderIconButton label={t('Continue in another agent')} onPress={onOpenProviderSwitch}>
            <ArrowLeftRight />
          </HeaderIconButton>
        )}
        {onMarkDone && (
          <HeaderIconButton
            label={thread.done ? t('Mark as not done') : t('Mark as done')}
            preventFocusOnPress
            onPress={onMarkDone}
          >
            <CircleCheck className={thread.done ? 'text-accent' : ''} />
          </HeaderIconButton>
        )}
        {(isWindow || canOpenThreadWindows()) && (
          <HeaderIconButton
            data-quorvane-thread-window-toggle
            label={isWindow ? t('Return to the main window') : t('Open in its own window')}
            onPress={() => void toggleWindow(thread.id).catch(reportCommandFailure)}
          >
            {isWindow ? <PictureInPicture /> : <PictureInPicture2 />}
          </HeaderIconButton>
        )}
        {!isWindow && !isCreatingWorktree && (
          <ThreadToolRail
            threadId={thread.id}
            projectId={thread.projectId}
            worktreePath={thread.worktreePath}
            paneCount={props.paneCount ?? 1}
          />
        )}
        {props.showCloseButton && (
          <HeaderIconButton data-quorvane-thread-close label={t('Close thread')} onPress={props.onClose}>
            <X />
          </HeaderIconButton>
        )}
      </div>
    </div>
  )
}

/** Has a tooltip only if the title is truncated. */
function Title({ title }: { title: string }) {
  return (
    <h2
      className="truncate font-medium @max-[560px]/pane:text-xs @max-[360px]/pane:text-2xs"
      onPointerEnter={({ currentTarget: heading }) =>
        (heading.title = heading.scrollWidth > heading.clientWidth ? title : '')
      }
    >
      <ThreadTitleText title={title} />
    </h2>
  )
}
