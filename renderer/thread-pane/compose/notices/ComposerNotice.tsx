/*
 * Renders a dock with a warning icon that shows its message either on one truncated line in the
 * header or in full in the body. Local state chooses between the two and starts collapsed. The
 * caller supplies the buttons and decides whether the user may expand the message.
 */
import { TriangleAlert } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { t } from '../../../frame/text/t.ts'
import { ThreadDock, ThreadDockBody } from '../../docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../docks/kit/ThreadDockHeader.tsx'
import { ThreadDockCollapseButton } from '../../docks/kit/ThreadDockIconButton.tsx'

type Props = {
  message: string
  /** A button with which the user can solve the problem. */
  action?: ReactNode
  dismissButton?: ReactNode
  /**
   * If false, the button that toggles the message is left out, so a notice that is still collapsed
   * stays on its one line.
   */
  isExpandable?: boolean
}

/** Reports a problem with the thread's history or its host. */
export function ComposerNotice({ message, action, dismissButton, isExpandable = true }: Props) {
  // Both renderings of the message use this id. They exclude each other, so the id stays unique
  // and the collapse button's `controlsId` refers to whichever is present.
  const messageId = useId()
  const [collapsed, setCollapsed] = useState(true)
  return (
    <ThreadDock collapsed={collapsed} ariaLabel={t('Notice')}>
      <ThreadDockHeader
        icon={TriangleAlert}
        iconClassName="text-warning"
        title={t('Notice')}
        actions={
          <>
            {action}
            {isExpandable && (
              <ThreadDockCollapseButton
                collapsed={collapsed}
                label={collapsed ? t('Show more') : t('Show less')}
                controlsId={messageId}
                onPress={() => setCollapsed(!collapsed)}
              />
            )}
            {dismissButton}
          </>
        }
      >
        {collapsed && (
          <span id={messageId} role="status" title={message} className="truncate text-muted">
            {message}
          </span>
        )}
      </ThreadDockHeader>
      {!collapsed && (
        <ThreadDockBody>
          <p id={messageId} role="status" className="wrap-anywhere whitespace-pre-wrap">
            {message}
          </p>
        </ThreadDockBody>
      )}
    </ThreadDock>
  )
}
