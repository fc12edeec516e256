import type { HostEvent } from '../../../contracts/records/hosts/hostEvent.ts'
import { ports } from '../../ports.ts'
import { closeProjectTerminalTab } from './projectTerminal.ts'
import { useHomeShellTabsStore } from '../../../terminal/shell/useHomeShellTabsStore.ts'
import { noteShellExit } from '../../../runtime/routing/shellExits.ts'

/** For every host event of a plain terminal, which is no thread. */
export function routeShellEvent(event: HostEvent): void {
  if (event.type === 'thread-exited') handleShellExited(event.threadId)
  else if (event.type === 'thread-output') ports.terminals?.tabs.getState().noteShellOutput(event.threadId)
}

export function handleShellExited(shellId: string): void {
  noteShellExit(shellId)
  const home = useHomeShellTabsStore.getState()
  if (home.tabs.some(({ id }) => id === shellId)) return home.removeTab(shellId)
  if (!ports.terminals) return
  const { tabs, forgetLaunchedShell } = ports.terminals
  const shell = tabs.getState()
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
