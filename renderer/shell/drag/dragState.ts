import { create } from 'zustand'
import { shallow } from 'zustand/shallow'
import type { PaneEdge } from '../../state/view/paneLayout.ts'
import type {
  DragSource,
  PaneDropIndicator,
  PaneDropMark,
  PanelDockIndicator,
  PanelDockZone,
} from './dragData.ts'

export type DragState = {
  source: DragSource | null
  paneIndicator: PaneDropIndicator | null
  mainPanelDropActive: boolean
  panelDockIndicator: PanelDockIndicator | null
}

export const NO_DRAG: DragState = {
  source: null,
  paneIndicator: null,
  mainPanelDropActive: false,
  panelDockIndicator: null,
}

const useDragState = create<DragState>()(() => NO_DRAG)

export const readDragState = useDragState.getState

export function writeDragState(patch: Partial<DragState>): void {
  useDragState.setState((state) => (shallow(state, { ...state, ...patch }) ? state : patch))
}

/*
 * Each hook selects one narrow value, so that a moving pointer only renders the elements that it enters or
 * leaves.
 */

export const useDragSource = () => useDragState(({ source }) => source)
export const useMainPanelDropActive = () => useDragState(({ mainPanelDropActive }) => mainPanelDropActive)

export const useIsPaneDragged = (paneId: string) =>
  useDragState(({ source }) => source?.type === 'pane' && source.paneId === paneId)

export const usePanelDockPlacement = (zone: PanelDockZone): PaneEdge | null =>
  useDragState(({ panelDockIndicator: dock }) => (dock?.zone === zone ? dock.placement : null))

export const usePaneDropIndicator = (paneId: string): PaneDropMark =>
  useDragState(({ paneIndicator: drop }): PaneDropMark => {
    if (!drop || drop.kind === 'insert-split' || drop.paneId !== paneId) return false
    return drop.kind === 'replace' ? 'replace' : `insert-${drop.edge}`
  })

export const useIsInsertZoneActive = (zoneId: string) =>
  useDragState(({ paneIndicator: drop }) => drop?.kind === 'insert-split' && drop.zoneId === zoneId)
