/*
 * Turns a footer item into a button: a labelled sidebar button for `row`, otherwise an icon button
 * whose tooltip placement is the form itself. Both take the same item, so a caller changes the
 * layout through `form` alone.
 */
import type { ReactNode } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { SidebarButton } from '../SidebarButton.tsx'
import type { FooterItem } from './footerItems.tsx'

/**
 * `row` shows the icon and its label. `top` and `right` show only the icon, with its tooltip on that side.
 */
export type FooterForm = 'row' | 'top' | 'right'

/**
 * `isActive` is required in an item but optional here, because buttons such as the one that
 * collapses the sidebar have no active state.
 */
type Props = Omit<FooterItem, 'id' | 'isActive'> & {
  form: FooterForm
  isActive?: boolean
  suffix?: ReactNode
}

export function FooterButton({
  form,
  icon,
  label,
  tooltip = label,
  isActive,
  onPress,
  onPreload,
  suffix,
}: Props) {
  if (form === 'row')
    return (
      <SidebarButton className="w-full" {...{ icon, label, tooltip, isActive, onPress, onPreload, suffix }} />
    )
  // `suffix` isn't rendered in this form, so nothing essential may depend on it.
  return (
    <IconButton
      label={label}
      tooltip={tooltip}
      tooltipDelay={150}
      tooltipPlacement={form}
      aria-current={isActive ? 'page' : undefined}
      className={isActive ? 'bg-row-active text-foreground' : ''}
      onFocus={onPreload}
      onHoverStart={onPreload}
      onPress={() => onPress()}
    >
      {icon}
    </IconButton>
  )
}
