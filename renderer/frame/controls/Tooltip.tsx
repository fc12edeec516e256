import { Tooltip as KitTooltip } from '@heroui/react/tooltip'
import type { ComponentProps, ReactElement, ReactNode } from 'react'
import { Focusable } from 'react-aria-components/Tooltip'

type KitProps = ComponentProps<typeof KitTooltip>

export interface TooltipProps extends Pick<KitProps, 'delay' | 'closeDelay' | 'isOpen' | 'isDisabled'> {
  content: ReactNode
  placement?: ComponentProps<typeof KitTooltip.Content>['placement']
  offset?: number
  onOpenChange?: KitProps['onOpenChange']
  /**
   * Set it to false if a press toggles the tooltip. Otherwise it closes when the press begins, and opens
   * again when the press ends.
   */
  shouldCloseOnPress?: boolean
  className?: string
  /** One control. A plain element needs a `tabIndex` and a role, or keyboard users never see the tooltip. */
  children: ReactElement
}

export function Tooltip({
  content,
  placement = 'top',
  offset = 6,
  className,
  children,
  ...props
}: TooltipProps) {
  const isPlainElement = typeof children.type === 'string'
  const opensByItself = props.isOpen === undefined
  return (
    <KitTooltip {...props}>
      {isPlainElement ? (
        <Focusable>{children as ComponentProps<typeof Focusable>['children']}</Focusable>
      ) : (
        children
      )}
      <KitTooltip.Content
        placement={placement}
        offset={offset}
        className={className}
        data-opens-by-itself={opensByItself || undefined}
      >
        {content}
      </KitTooltip.Content>
    </KitTooltip>
  )
}
