import type { ReactNode } from 'react'
import { Button, type ButtonProps } from './Button.tsx'
import { Tooltip, type TooltipProps } from './Tooltip.tsx'

export interface IconButtonProps extends Omit<ButtonProps, 'isIconOnly' | 'aria-label' | 'className'> {
  /** The accessible name, and the tooltip unless that is given. */
  label: string
  /** False shows none. */
  tooltip?: ReactNode
  tooltipPlacement?: TooltipProps['placement']
  tooltipDelay?: number
  /** For buttons that switch something on and off. */
  isActive?: boolean
  className?: string
}

/** A quiet button that shows an icon and tells its name on hover. */
export function IconButton({
  label,
  tooltip = label,
  tooltipPlacement = 'bottom',
  tooltipDelay,
  isActive,
  variant = 'ghost',
  className = '',
  ...props
}: IconButtonProps) {
  const tone = variant === 'ghost' ? 'icon-button' : ''
  const button = (
    <Button
      isIconOnly
      variant={variant}
      aria-label={label}
      aria-pressed={isActive}
      className={`shrink-0 ${tone} ${className}`}
      {...props}
    />
  )
  if (!tooltip) return button
  return (
    <Tooltip content={tooltip} placement={tooltipPlacement} delay={tooltipDelay}>
      {button}
    </Tooltip>
  )
}
