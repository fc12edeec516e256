/*
 * Wraps an info icon button in a tooltip and keeps the open state itself, so that hovering and
 * pressing change the same value.
 */
import { Info } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button, type ButtonProps } from '../frame/controls/Button.tsx'
import { Tooltip, type TooltipProps } from '../frame/controls/Tooltip.tsx'

type Props = {
  /**
   * The icon has no text, so this is the button's accessible name.
   */
  label: string
  size?: ButtonProps['size']
  placement?: TooltipProps['placement']
  className?: string
  children: ReactNode
}

/** A button that explains figures. Opens on hover, or when pressed on a touch screen. */
export function InfoPopoverButton({ label, size = 'sm', placement, className = '', children }: Props) {
  // `shouldCloseOnPress` is off, so that a press is left to the button's own handler, which
  // toggles this state.
  const [isOpen, setOpen] = useState(false)
  return (
    <Tooltip
      isOpen={isOpen}
      onOpenChange={setOpen}
      shouldCloseOnPress={false}
      delay={250}
      placement={placement}
      className="max-w-72 space-y-2 text-xs"
      content={children}
    >
      <Button
        isIconOnly
        size={size}
        variant="ghost"
        aria-label={label}
        aria-expanded={isOpen}
        className={`icon-button shrink-0 ${className}`}
        onPress={() => setOpen(!isOpen)}
      >
        <Info aria-hidden />
      </Button>
    </Tooltip>
  )
}
