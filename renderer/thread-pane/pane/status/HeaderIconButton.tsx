/*
 * Renders a small icon button for headers; callers can override its size and add classes.
 */
import { IconButton, type IconButtonProps } from '../../../frame/controls/IconButton.tsx'

export function HeaderIconButton({ className = '', ...props }: IconButtonProps) {
  return <IconButton size="sm" className={`quorvane-overlay-header__controls ${className}`} {...props} />
}
