import { type ReactNode, useCallback, useId } from 'react'
import type { DropTarget, PanelDockZone } from './dragData.ts'
import { usePanelDockPlacement } from './dragState.ts'
import { registerPanelDockZone } from './dropAreas.ts'
import { useAreaDroppable } from './useDragMember.ts'

type Props = {
  zone: PanelDockZone
  /** Must make the zone a positioned element, because its highlight is placed absolutely. */
  className?: string
  highlight?: boolean
  children: ReactNode
}

const HALVES = {
  top: 'inset-x-0 top-0 h-1/2',
  bottom: 'inset-x-0 bottom-0 h-1/2',
  left: 'inset-y-0 left-0 w-1/2',
  right: 'inset-y-0 right-0 w-1/2',
}

/** A drop target for panel tabs. The half under the pointer decides where the tab is docked. */
export function PanelDockDropZone({
  zone,
  className = 'relative size-full',
  highlight = true,
  children,
}: Props) {
  const id = useId()
  const placement = usePanelDockPlacement(zone)
  const ref = useAreaDroppable({
    id: `panel-dock-zone:${id}`,
    accept: 'panel-tab',
    data: { type: 'panel-dock-zone', zone } satisfies DropTarget,
  })
  const attach = useCallback(
    (element: HTMLElement | null) => {
      ref(element)
      registerPanelDockZone(id, zone, element)
    },
    [id, zone, ref],
  )
  return (
    <div ref={attach} className={className}>
      {children}
      {highlight && placement && (
        <div
          aria-hidden
          className={`pointer-events-none absolute z-30 bg-accent-soft ring-1 ring-accent ring-inset ${HALVES[placement]}`}
        />
      )}
    </div>
  )
}
