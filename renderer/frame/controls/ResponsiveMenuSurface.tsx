import { Popover } from '@heroui/react/popover'
import { type ComponentProps, Fragment, type ReactNode, useRef, useState } from 'react'
import { MobileSheet } from './sheet/MobileSheet.tsx'
import { useResponsiveMenuMode } from './useResponsiveMenuMode.ts'

export interface ResponsiveMenuSurfaceProps {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  label: string
  /** The button that opens the popover or sheet. It needs no press handler. */
  trigger: ReactNode
  triggerClassName?: string
  placement?: ComponentProps<typeof Popover.Content>['placement']
  contentClassName?: string
  dialogClassName?: string
  sheetClassName?: string
  hideSheetHeader?: boolean
  /** Whether the user picks one of several options here: see `MobileSheet`. */
  isPicker?: boolean
  /**
   * Set it if menus open from inside the popover. Otherwise, a menu that takes the focus would close the
   * popover, as if the user had pressed outside.
   */
  holdsMenus?: boolean
  /**
   * Set it if the popover opens on hover. It isn't modal then, because a modal popover would cover its
   * button. The pointer would seem to have left the button, and the popover would close.
   */
  opensOnHover?: boolean
  children: ReactNode | ((state: { expanded: boolean }) => ReactNode)
}

/** Shows a popover beside its trigger, or a bottom sheet on phones and tablets. */
export function ResponsiveMenuSurface(props: ResponsiveMenuSurfaceProps) {
  const { mobile, stackSubmenus } = useResponsiveMenuMode()
  const surface = { ...props, opening: useOpenings(props.isOpen) }
  return mobile ? <MenuSheet {...surface} /> : <MenuPopover {...surface} isNarrow={stackSubmenus} />
}

/**
 * Returns how often the popover or sheet was opened, which serves as the key of its content. Without a new
 * key, reopening it while it still fades out would show the former search text.
 */
function useOpenings(isOpen: boolean): number {
  const [last, setLast] = useState({ isOpen, opening: 0 })
  if (last.isOpen !== isOpen) setLast({ isOpen, opening: last.opening + Number(isOpen) })
  return last.opening
}

function MenuPopover({
  isOpen,
  onOpenChange,
  label,
  trigger,
  triggerClassName,
  placement = 'top start',
  contentClassName = '',
  dialogClassName,
  holdsMenus,
  opensOnHover,
  isNarrow,
  opening,
  children,
}: ResponsiveMenuSurfaceProps & { isNarrow: boolean; opening: number }) {
  const anchor = useRef<Element>(null)
  return (
    <Popover isOpen={isOpen} onOpenChange={onOpenChange}>
      <TriggerSlot
        className={triggerClassName ?? 'contents'}
        ref={(slot) => void (anchor.current = triggerClassName ? slot : (slot?.firstElementChild ?? null))}
        onPress={() => onOpenChange(!isOpen)}
      >
        {trigger}
      </TriggerSlot>
      <Popover.Content
        triggerRef={anchor}
        isNonModal={opensOnHover}
        placement={placement}
        shouldCloseOnInteractOutside={holdsMenus ? (target) => !target.closest('[role=dialog]') : undefined}
        className={`${contentClassName}${isNarrow ? ' max-w-[calc(100vw-2rem)]' : ''}`}
      >
        <Popover.Dialog aria-label={label} className={dialogClassName}>
          <Fragment key={opening}>
            {typeof children === 'function' ? children({ expanded: false }) : children}
          </Fragment>
        </Popover.Dialog>
      </Popover.Content>
    </Popover>
  )
}

/**
 * Wraps the button that opens the popover or sheet. A button from the component library opens it by itself; a
 * click on any other button calls `onPress`. The library's own trigger component can't be used, because it
 * would put a button inside a button.
 */
function TriggerSlot({ onPress, ...props }: ComponentProps<'div'> & { onPress: () => void }) {
  return (
    <div
      {...props}
      role="presentation"
      onClick={({ target, currentTarget }) => target !== currentTarget && onPress()}
    />
  )
}

function MenuSheet({
  isOpen,
  onOpenChange,
  label,
  trigger,
  triggerClassName,
  sheetClassName,
  hideSheetHeader = false,
  isPicker,
  opening,
  children,
}: ResponsiveMenuSurfaceProps & { opening: number }) {
  return (
    <>
      {/* This popover stays empty, because the sheet shows the content. It is only needed so that a
          trigger from the component library can open the sheet. */}
      <Popover isOpen={isOpen} onOpenChange={onOpenChange}>
        <TriggerSlot className={triggerClassName ?? 'contents'} onPress={() => onOpenChange(!isOpen)}>
          {trigger}
        </TriggerSlot>
      </Popover>
      <MobileSheet
        isOpen={isOpen}
        onClose={() => onOpenChange(false)}
        isPicker={isPicker}
        label={label}
        sheetClassName={sheetClassName}
      >
        {(state) => (
          <>
            {!hideSheetHeader && <div className="m-sheet-head">{label}</div>}
            <div key={opening} className="flex min-h-0 flex-1 flex-col">
              {typeof children === 'function' ? children(state) : children}
            </div>
          </>
        )}
      </MobileSheet>
    </>
  )
}
