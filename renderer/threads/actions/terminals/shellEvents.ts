import type { HostEvent } from '../../../contracts/records/hosts/hostEvent.ts'
import { closeProjectTerminalTab } from './projectTerminal.ts'
import { useHomeShellTabsStore } from '../../../terminal/shell/useHomeShellTabsStore.ts'
import { forgetLaunchedShell } from '../../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

/** For every host event of a plain terminal, which is no thread. */
export function routeShellEvent(event: HostEvent): void {
  if (event.type === 'thread-exited') handleShellExited(event.threadId)
}

export function handleShellExited(shellId: string): void {
  const home = useHomeShellTabsStore.getState()
  if (home.tabs.some(({ id }) => id === shellId)) return closeHomeShellTab(shellId)
  const shell = useShellTabStore.getState()
  shell.markShellExited(shellId)
  forgetLaunchedShell(shellId)
  const tab = shell.tabs.find(({ id, splitId }) => id === shellId || splitId === shellId)
  if (!tab) return
  if (tab.splitId === shellId) {
    if (tab.mainExited) closeProjectTerminalTab(tab)
    else shell.closeSplit(tab.id)
  } else if (!tab.runActionId) {
    // The output of an action stays readable; the other half of a split goes on.
    if (tab.splitId) shell.markMainShellExited(tab.id)
    else closeProjectTerminalTab(tab)
  }
}

/** Ends a global terminal, and closes the panel with the last one. */
export function closeHomeShellTab(tabId: string): void {
  useHomeShellTabsStore.getState().removeTab(tabId)
  const { source, closePanel } = useShellTabStore.getState()
  if (source === 'global' && useHomeShellTabsStore.getState().tabs.length === 0) closePanel()
}
