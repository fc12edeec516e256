/*
 * Adapts the shared icon button to dock panels, with a small size, small icons and a tooltip
 * without delay, and builds the collapse toggle on top of it. Props that need another name or
 * become classes are taken out first, and the rest pass straight through.
 */
import { ChevronDown } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'

export type ThreadDockIconButtonProps = {
  label: string
  tooltip?: string
  danger?: boolean
  isDisabled?: boolean
  isPending?: boolean
  compact?: boolean
  ariaExpanded?: boolean
  ariaControls?: string
  ariaPressed?: boolean
  /**
   * Set this if the user usually continues to type: with the focus on the button, a space would press it
   * again.
   */
  preventFocusOnPress?: boolean
  onPress?: () => void
  children?: ReactNode
}

export function ThreadDockIconButton(props: ThreadDockIconButtonProps) {
  // `button` is spread last below, so a prop added to the type reaches `IconButton` unchanged
  // unless it is also taken out here.
  const { danger, compact, ariaExpanded, ariaControls, ariaPressed, ...button } = props
  return (
    <IconButton
      size="sm"
      tooltipPlacement="top"
      tooltipDelay={0}
      isActive={ariaPressed}
      aria-expanded={ariaExpanded}
      aria-controls={ariaControls}
      className={`[&_svg]:size-3.5 ${compact ? 'pointer-fine:size-5 pointer-fine:min-w-5' : ''} ${danger ? 'hover:bg-danger-soft hover:text-danger' : ''}`}
      {...button}
    />
  )
}

/**
 * The tooltip names what a press will do, while `ariaExpanded` and the chevron show the present
 * state: collapsed gives "Expand", `false` and a chevron turned to the right.
 */
export function ThreadDockCollapseButton(props: {
  collapsed: boolean
  label: string
  controlsId?: string
  onPress?: () => void
}) {
  const { collapsed, label, controlsId, onPress } = props
  return (
    <ThreadDockIconButton
      label={label}
      tooltip={collapsed ? t('Expand') : t('Collapse')}
      ariaExpanded={!collapsed}
      ariaControls={controlsId}
      preventFocusOnPress
      onPress={onPress}
    >
      <ChevronDown className={`transition-transform ${collapsed ? '-rotate-90' : ''}`} />
    </ThreadDockIconButton>
  )
}
