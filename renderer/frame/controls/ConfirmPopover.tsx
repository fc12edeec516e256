import { Popover } from '@heroui/react/popover'
import type { ComponentProps, ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../text/t.ts'
import { Button, type ButtonProps } from './Button.tsx'

export type ConfirmPopoverAction = { label: string; onPress: () => void; variant?: ButtonProps['variant'] }

export type ConfirmPopoverProps = {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  title: string
  body: ReactNode
  /** Pressing an action doesn't close the popover. The caller must do that. */
  actions: readonly ConfirmPopoverAction[]
  children?: ReactNode
  /**
   * The button that opens the popover. Must come from the component library. Without it, the popover is shown
   * at `anchorPosition`.
   */
  trigger?: ReactNode
  anchorPosition?: { x: number; y: number }
  returnFocusElement?: HTMLElement | null
  placement?: ComponentProps<typeof Popover.Content>['placement']
  widthClassName?: string
}

/** A confirmation next to the element it is about, for questions that are too small for a dialog. */
export function ConfirmPopover(props: ConfirmPopoverProps) {
  const { title, anchorPosition, returnFocusElement, placement = 'top end', widthClassName = 'w-64' } = props

  function handleOpenChange(isOpen: boolean): void {
    props.onOpenChange(isOpen)
    if (isOpen || !returnFocusElement) return
    requestAnimationFrame(
      () => returnFocusElement.isConnected && returnFocusElement.focus({ preventScroll: true }),
    )
  }

  return (
    <Popover isOpen={props.isOpen} onOpenChange={handleOpenChange}>
      {props.trigger ??
        // Rendered into the body, because a transformed ancestor would shift a fixed element.
        createPortal(
          <Button
            isIconOnly
            isDisabled
            aria-label={title}
            className="invisible fixed size-px"
            style={{ left: anchorPosition?.x, top: anchorPosition?.y }}
          />,
          document.body,
        )}
      <Popover.Content placement={placement} className={widthClassName}>
        <Popover.Arrow />
        <Popover.Dialog className="flex flex-col gap-1.5">
          <Popover.Heading className="text-sm font-semibold wrap-anywhere">{title}</Popover.Heading>
          <div className="text-xs text-muted wrap-anywhere">{props.body}</div>
          {props.children}
          <div className="mt-1.5 flex flex-wrap justify-end gap-1.5">
            <Button size="sm" variant="ghost" onPress={() => handleOpenChange(false)}>
              {t('Cancel')}
            </Button>
            {props.actions.map(({ label, variant, onPress }) => (
              <Button key={label} size="sm" variant={variant} onPress={onPress}>
                {label}
              </Button>
            ))}
          </div>
        </Popover.Dialog>
      </Popover.Content>
    </Popover>
  )
}
