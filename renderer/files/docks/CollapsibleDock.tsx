import { type ReactNode, useState } from 'react'
import { t } from '../../frame/text/t.ts'
import { ThreadDock, ThreadDockBody } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import {
  ThreadDockCountBadge,
  ThreadDockHeader,
  type ThreadDockHeaderProps,
} from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import { ThreadDockCollapseButton } from '../../thread-pane/docks/kit/ThreadDockIconButton.tsx'

type Props = Pick<ThreadDockHeaderProps, 'icon' | 'title'> & {
  count?: string
  /** Shown in the header while the dock is collapsed. With a summary, the dock is collapsed at first. */
  summary?: ReactNode
  children: ReactNode
}

/** A section of the thread's overview that the user can collapse. Only used in the side panel. */
export function CollapsibleDock({ icon, title, count, summary, children }: Props) {
  const [collapsed, setCollapsed] = useState(summary !== undefined)
  const onToggle = () => setCollapsed(!collapsed)
  return (
    <ThreadDock placement="right" collapsed={collapsed} ariaLabel={title}>
      <ThreadDockHeader
        icon={icon}
        title={title}
        countLabel={count !== undefined && <ThreadDockCountBadge>{count}</ThreadDockCountBadge>}
        collapse={{ collapsed, onToggle }}
        actions={
          <ThreadDockCollapseButton
            collapsed={collapsed}
            label={t(collapsed ? 'Expand {title}' : 'Collapse {title}', { title })}
            onPress={onToggle}
          />
        }
      >
        {collapsed && summary}
      </ThreadDockHeader>
      {!collapsed && <ThreadDockBody>{children}</ThreadDockBody>}
    </ThreadDock>
  )
}
