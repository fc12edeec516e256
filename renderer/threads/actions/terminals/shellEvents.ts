import type { HostEvent } from '../../../contracts/records/hosts/hostEvent.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { closeProjectTerminalTab } from './projectTerminal.ts'
import { useHomeShellTabsStore } from '../../../terminal/shell/useHomeShellTabsStore.ts'
import { forgetLaunchedShell } from '../../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

/** For every host event of a plain terminal, which is no thread. */
export function routeShellEvent(event: HostEvent): void {
  if (event.type === 'thread-exited') handleShellExited(event.threadId, event.exitCode)
}

/** Nobody has typed `exit` by then. */
const FAILED_START_MS = 2_000

export function handleShellExited(shellId: string, exitCode?: number | null): void {
  const home = useHomeShellTabsStore.getState()
  const homeTab = home.tabs.find(({ id }) => id === shellId)
  if (homeTab) {
    tellOfFailedStart(homeTab, exitCode)
    return closeHomeShellTab(shellId)
  }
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
    else {
      tellOfFailedStart(tab, exitCode)
      closeProjectTerminalTab(tab)
    }
  }
}

/** Its terminal closes with it, and would take the reason along. */
function tellOfFailedStart({ createdAt }: { createdAt: string }, exitCode: number | null | undefined): void {
  if (!exitCode || Date.now() - Date.parse(createdAt) > FAILED_START_MS) return
  toast.danger(
    t('Your shell ended with exit code {exitCode} while it started. Look for a mistake in its start files.', {
      exitCode,
    }),
  )
}

/** Ends a global terminal, and closes the panel with the last one. */
export function closeHomeShellTab(tabId: string): void {
  useHomeShellTabsStore.getState().removeTab(tabId)
  const { source, closePanel } = useShellTabStore.getState()
  if (source === 'global' && useHomeShellTabsStore.getState().tabs.length === 0) closePanel()
}
