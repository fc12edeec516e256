/*
 * Pairs a browser window handle, kept in component state, with the detached flag in the panel
 * store, and moves the devices between the panel and that window. Popping out sets both and
 * docking clears both. Escape docks a detached workspace or closes a docked one, whichever of the
 * two windows has the focus. The remaining effects put the keyboard focus back on a useful element
 * when it would otherwise stay on the page body.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { DEVICE_WINDOW_ADDRESS, DEVICE_WINDOW_NAME } from '../../../contracts/shell/windows.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { PanelState } from '../../../state/panels/panelState.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { selectFocusedPaneId } from '../../../state/selectors/panes.ts'

const REFOCUS_MS = 300

/**
 * The right panel can be split, so the tab in its other half counts as well.
 */
const isDevicesPanelShown = ({ rightPanelTab, rightPanelSplit }: PanelState): boolean =>
  rightPanelTab === 'devices' || rightPanelSplit?.tab === 'devices'

/**
 * These ids must match the ones on the rendered panel and tool buttons, because focusing and the
 * Escape check find the elements by id.
 */
const idsOf = (threadId: string) => ({
  panel: `panel-devices-${threadId}`,
  tools: [`thread-tool-devices-${threadId}`, `thread-tools-${threadId}`],
})

/** Manages whether the device workspace is shown in a separate window. */
export function useDeviceWindow(threadId: string, visible: boolean, onBlocked: () => void) {
  const [opened, setOpened] = useState<Window | null>(null)
  const isDetached = usePanelStore(
    (panels) => panels.deviceWorkspaceThreadId === threadId && panels.deviceWorkspaceDetached,
  )
  // The handle can outlive the detached state, for example when the flag is cleared elsewhere, so
  // it counts only while the store says that this thread's workspace is detached.
  const target = isDetached ? opened : null
  const panels = usePanelStore.getState

  function popOutDeviceWorkspace() {
    // A window that already has this name is reused instead of a second one being opened.
    const window = open(DEVICE_WINDOW_ADDRESS, DEVICE_WINDOW_NAME, 'popup')
    // The browser returns null when it blocks the popup. Nothing has changed by then, so the
    // workspace stays in the panel.
    if (!window) return onBlocked()
    setOpened(window)
    panels().setDeviceWorkspaceDetached(true)
  }
  function dockDeviceWorkspace() {
    panels().setDeviceWorkspaceDetached(false)
    setOpened(null)
    window.focus()
    // The panel is rendered only after the state change, so look for it in the next frame, and
    // leave the focus alone if another pane has it by then.
    requestAnimationFrame(() => {
      if (isInFront(threadId)) document.getElementById(idsOf(threadId).panel)?.focus()
    })
  }
  function closeDeviceWorkspace() {
    panels().setDeviceWorkspaceThreadId(null)
  }

  const leave = useEffectEvent((event: KeyboardEvent) => {
    const { deviceWorkspaceThreadId, deviceWorkspaceDetached } = panels()
    // An Escape whose default is prevented has already been used by another handler.
    if (event.key !== 'Escape' || event.defaultPrevented || deviceWorkspaceThreadId !== threadId) return
    if (!deviceWorkspaceDetached && !isDevicesPanelShown(panels())) return
    if (!isOurs(event.target, threadId)) return
    event.preventDefault()
    if (deviceWorkspaceDetached) dockDeviceWorkspace()
    else closeDeviceWorkspace()
  })
  useEffect(() => {
    if (!visible && !target) return
    const listen = (event: KeyboardEvent) => leave(event)
    // Key events don't cross from one window to another, so each window needs its own listener.
    const windows = target ? [window, target] : [window]
    for (const each of windows) each.addEventListener('keydown', listen)
    return () => windows.forEach((each) => each.removeEventListener('keydown', listen))
  }, [visible, target])

  useEffect(() => {
    // The body is the active element when nothing has the focus, so this never takes it from
    // another control.
    if (visible && !isDetached && document.activeElement === document.body && isInFront(threadId)) {
      document.getElementById(idsOf(threadId).panel)?.focus()
    }
  }, [visible, isDetached, threadId])
  useEffect(() => {
    // When the previous workspace unmounted, its window was closed, too, so reset the state.
    const { deviceWorkspaceThreadId, deviceWorkspaceDetached } = usePanelStore.getState()
    if (deviceWorkspaceThreadId === threadId && deviceWorkspaceDetached) {
      usePanelStore.getState().setDeviceWorkspaceDetached(false)
    }
    // Runs on unmount and when the thread changes, in both cases with the old thread id.
    return () => focusWhatIsLeft(threadId)
  }, [threadId])

  return { target, popOutDeviceWorkspace, dockDeviceWorkspace }
}

/** Whether the workspace is docked in the panel, and belongs to the focused thread. */
function isInFront(threadId: string): boolean {
  const panels = usePanelStore.getState()
  return (
    panels.deviceWorkspaceThreadId === threadId &&
    !panels.deviceWorkspaceDetached &&
    isDevicesPanelShown(panels) &&
    selectFocusedPaneId(useAppStore.getState()) === threadId
  )
}

/**
 * Whether an element belongs to the workspace. Doesn't use `instanceof`, which is false for elements of
 * another window.
 */
function isOurs(target: EventTarget | null, threadId: string): boolean {
  // A document or window can be the target of an event, too, but has no closest method.
  if (!target || !('closest' in target)) return false
  const element = target as Element
  const { panel, tools } = idsOf(threadId)
  const surroundings = document.getElementById(panel)?.closest('[data-quorvane-panel]')
  return (
    element.closest('[data-device-window]') !== null ||
    surroundings?.contains(element) === true ||
    tools.some((id) => element.closest(`#${CSS.escape(id)}`))
  )
}

/**
 * Moves the focus to a nearby control after the panel or window with the devices has closed, because the
 * focus would be lost otherwise.
 */
function focusWhatIsLeft(threadId: string): void {
  const focus = () => {
    const panels = usePanelStore.getState()
    // The conditions are checked after the wait, because another workspace, pane or control may
    // have been chosen in the meantime.
    if (panels.deviceWorkspaceThreadId !== null || !isDevicesPanelShown(panels)) return
    if (selectFocusedPaneId(useAppStore.getState()) !== threadId) return
    if (document.activeElement !== document.body) return
    const { panel, tools } = idsOf(threadId)
    // The order is the preference: first the panel, then the tool button for devices, then the
    // group of tools. Hidden and inert elements are skipped because they can't take the focus.
    const places = [panel, ...tools].map((id) => document.getElementById(id))
    places.find((element) => element?.checkVisibility() && !element.closest('[inert]'))?.focus()
  }
  requestAnimationFrame(() => setTimeout(focus, REFOCUS_MS))
}
