/*
 * Holds the DOM elements of three slots in one page's state and portals controls into them. The
 * slot components hand their elements to the scope through ref callbacks, and the resulting state
 * update rerenders the action components, which then have a target. Callbacks and elements travel
 * in separate contexts, so a slot component doesn't rerender when an element arrives. Outside a
 * scope both contexts are empty, and the actions render nothing.
 */
import { createContext, type ReactNode, use, useMemo, useState } from 'react'
import { createPortal } from 'react-dom'
import { Button, type ButtonProps } from '../../frame/controls/Button.tsx'

/* Lets a panel deep inside a phone's page render controls into that page's header or bottom bar. */

type SlotName = 'header' | 'left' | 'right'
/**
 * A name is missing before its slot mounts and null after it unmounts. Both count as no slot.
 */
type Slots = Partial<Record<SlotName, HTMLElement | null>>
type SlotRefs = Record<SlotName, (element: HTMLElement | null) => void>

const SlotsContext = createContext<Slots>({})
const SlotRefsContext = createContext<Partial<SlotRefs>>({})

/** Wraps a single page, so that pages that cover each other keep their controls separate. */
export function MobilePageHeaderScope({ children }: { children: ReactNode }) {
  const [slots, setSlots] = useState<Slots>({})
  // The callbacks must stay the same between renders. React detaches and reattaches a changed ref,
  // and each of those calls sets state, so new callbacks would cause an endless loop of renders.
  const refs = useMemo<SlotRefs>(() => {
    // Builds on the held state because several slots can report in the same commit. A plain object
    // would lose all but the last.
    const refOf = (name: SlotName) => (element: HTMLElement | null) =>
      setSlots((held) => ({ ...held, [name]: element }))
    return { header: refOf('header'), left: refOf('left'), right: refOf('right') }
  }, [])
  return (
    <SlotRefsContext value={refs}>
      <SlotsContext value={slots}>{children}</SlotsContext>
    </SlotRefsContext>
  )
}

export function MobilePageHeaderSlot() {
  const { header } = use(SlotRefsContext)
  return (
    <div
      ref={header}
      data-quorvane-mobile-page-header-actions=""
      className="flex shrink-0 items-center justify-end gap-1 empty:hidden"
    />
  )
}

export function MobilePageBottomBar({
  children,
  className = '',
}: {
  children: ReactNode
  className?: string
}) {
  const { left, right } = use(SlotRefsContext)
  const slot = 'flex min-w-11 shrink-0 items-center gap-1'
  return (
    <div
      data-keep-clear-of-toasts
      className={`flex shrink-0 items-center gap-2 px-3 pt-2 pb-[max(0.5rem,env(safe-area-inset-bottom))] ${className}`}
    >
      <div ref={left} data-quorvane-mobile-page-bottom-action="left" className={slot} />
      <div className="min-w-0 flex-1">{children}</div>
      <div ref={right} data-quorvane-mobile-page-bottom-action="right" className={`${slot} justify-end`} />
    </div>
  )
}

export function MobilePageHeaderActions({ children }: { children: ReactNode }) {
  const { header } = use(SlotsContext)
  return header ? createPortal(children, header) : null
}

export function MobilePageBottomActions({ side, children }: { side: 'left' | 'right'; children: ReactNode }) {
  const slot = use(SlotsContext)[side]
  return slot ? createPortal(children, slot) : null
}

export function MobileCircleButton({
  className = '',
  ...props
}: Omit<ButtonProps, 'className'> & { className?: string }) {
  // The caller's props come after the defaults and can replace the size or variant.
  return (
    <Button
      isIconOnly
      size="lg"
      variant="ghost"
      {...props}
      className={`shrink-0 rounded-full ${className}`}
    />
  )
}
