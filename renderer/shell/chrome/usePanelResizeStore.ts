import { create } from 'zustand'

/** Whether the user is dragging the edge of a panel or pane. */
export const usePanelResizeStore = create<{ resizing: boolean }>()(() => ({ resizing: false }))

export const isPanelResizing = (): boolean => usePanelResizeStore.getState().resizing
export const beginPanelResize = (): void => setResizing(true)
export const endPanelResize = (): void => setResizing(false)

export function subscribePanelResize(listener: (resizing: boolean) => void): () => void {
  return usePanelResizeStore.subscribe(({ resizing }) => listener(resizing))
}

function setResizing(resizing: boolean): void {
  if (isPanelResizing() === resizing) return
  document.documentElement.dataset.panelResizing = resizing ? 'on' : 'off'
  usePanelResizeStore.setState({ resizing })
}
