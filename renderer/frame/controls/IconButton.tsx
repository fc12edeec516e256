import type { ReactNode } from 'react'
import { Button, type ButtonProps } from './Button.tsx'
import { Tooltip, type TooltipProps } from './Tooltip.tsx'

export interface IconButtonProps extends Omit<ButtonProps, 'isIconOnly' | 'aria-label' | 'className'> {
  /** The accessible name, and the default tooltip. */
  label: string
  /** Pass `false` for no tooltip. */
  tooltip?: ReactNode
  tooltipPlacement?: TooltipProps['placement']
  tooltipDelay?: number
  /** Whether a toggle button is on. */
  isActive?: boolean
  className?: string
}

/** A button that shows only an icon, and its name in a tooltip. */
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
