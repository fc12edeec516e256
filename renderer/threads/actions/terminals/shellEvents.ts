import type { HostEvent } from '../../../contracts/records/hosts/hostEvent.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { closeProjectTerminalTab } from './projectTerminal.ts'
import { useHomeShellTabsStore } from '../../../terminal/shell/useHomeShellTabsStore.ts'
import { forgetLaunchedShell } from '../../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

/** Handles the host events of plain terminals, which aren't threads. */
export function routeShellEvent(event: HostEvent): void {
  if (event.type === 'thread-exited') handleShellExited(event.threadId, event.exitCode)
}

/** A shell that ends within this time has failed to start, because nobody can have typed `exit` yet. */
const FAILED_START_MS = 2_000

export function handleShellExited(shellId: string, exitCode?: number | null): void {
  const home = useHomeShellTabsStore.getState()
  const homeTab = home.tabs.find(({ id }) => id === shellId)
  if (homeTab) {
    notifyFailedStart(homeTab, exitCode)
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
    // The user's terminals close with their shell. Those of a project's own command stay, so that their
    // output can be read. In a split tab, the other terminal keeps running.
    if (tab.splitId) shell.markMainShellExited(tab.id)
    else {
      notifyFailedStart(tab, exitCode)
      closeProjectTerminalTab(tab)
    }
  }
}

/** Reports a shell that failed to start, because its terminal closes with it and would hide the reason. */
function notifyFailedStart({ createdAt }: { createdAt: string }, exitCode: number | null | undefined): void {
  if (!exitCode || Date.now() - Date.parse(createdAt) > FAILED_START_MS) return
  toast.danger(
    t('Your shell exited with code {exitCode} while it was starting. Check its startup files for errors.', {
      exitCode,
    }),
  )
}

/** Closes a terminal that belongs to no project, and also the panel if this was the last one. */
export function closeHomeShellTab(tabId: string): void {
  useHomeShellTabsStore.getState().removeTab(tabId)
  const { source, closePanel } = useShellTabStore.getState()
  if (source === 'global' && useHomeShellTabsStore.getState().tabs.length === 0) closePanel()
}
