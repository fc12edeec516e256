/*
 * Renders a button that switches the placement of the thread's docks between `composer` and
 * `right`. It keeps no state: the prop says where the docks are now, and a press writes the
 * opposite to the shared settings.
 */
import { PanelBottom, PanelRight } from 'lucide-react'
import { use } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { HasSidePanelContext } from '../../shell/chrome/panelContexts.ts'
import type { ThreadDockPlacement } from './kit/dockContexts.tsx'
import { ThreadDockIconButton } from './kit/ThreadDockIconButton.tsx'

/**
 * Moves the panels for the goal, plan, sub-agents and background tasks from above the composer to the side
 * panel, or back.
 */
export function SubAgentDockPlacementToggle(props: {
  placement: ThreadDockPlacement
  buttonClassName?: string
}) {
  // Without a side panel there is nowhere to move the docks, so no button appears.
  if (!use(HasSidePanelContext)) return null
  const movesRight = props.placement === 'composer'
  const label = movesRight ? t('Move to the side panel') : t('Move above the composer')
  const icon = movesRight ? <PanelRight /> : <PanelBottom />
  const move = () =>
    useSharedSettingsStore.getState().setThreadDocksPlacement(movesRight ? 'right' : 'composer')
  // A class name selects a plain button, which needs `title` for its tooltip.
  if (props.buttonClassName) {
    return (
      <button type="button" className={props.buttonClassName} aria-label={label} title={label} onClick={move}>
        {icon}
      </button>
    )
  }
  return (
    <ThreadDockIconButton label={label} onPress={move}>
      {icon}
    </ThreadDockIconButton>
  )
}
