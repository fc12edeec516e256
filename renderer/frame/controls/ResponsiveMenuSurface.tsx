import { Popover } from '@heroui/react/popover'
import { type ComponentProps, Fragment, type ReactNode, useRef, useState } from 'react'
import { MobileSheet } from './sheet/MobileSheet.tsx'
import { useResponsiveMenuMode } from './useResponsiveMenuMode.ts'

export interface ResponsiveMenuSurfaceProps {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  label: string
  /** Any button. It opens the surface by itself. */
  trigger: ReactNode
  triggerClassName?: string
  placement?: ComponentProps<typeof Popover.Content>['placement']
  contentClassName?: string
  dialogClassName?: string
  sheetClassName?: string
  hideSheetHeader?: boolean
  /** One option of several is chosen here: see `MobileSheet`. */
  isPicker?: boolean
  /** Menus open from inside it. One whose field takes the focus at once would else count as somewhere outside. */
  holdsMenus?: boolean
  /** Opens under a resting pointer. A modal one would cover its trigger, and close as if the pointer had left. */
  opensOnHover?: boolean
  children: ReactNode | ((state: { expanded: boolean }) => ReactNode)
}

/** A popover beside its trigger for a pointer, a bottom sheet for a finger. */
export function ResponsiveMenuSurface(props: ResponsiveMenuSurfaceProps) {
  const { mobile, stackSubmenus } = useResponsiveMenuMode()
  const surface = { ...props, opening: useOpenings(props.isOpen) }
  return mobile ? <MenuSheet {...surface} /> : <MenuPopover {...surface} isNarrow={stackSubmenus} />
}

/** Opened again while it still fades, it would show what was searched for and typed before. */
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
 * The kit's buttons open the surface themselves and keep their clicks; those of all others arrive here. The kit's own
 * trigger slot would be a button around a button.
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
      {/* Only for the press of a trigger: the sheet stands in the popover's place. */}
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
