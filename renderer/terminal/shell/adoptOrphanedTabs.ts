/*
 * Collects this window's tabs that are marked as running and the listed tabs that no open window
 * holds, then asks the hosts whether their shells still run. Both kinds wait in one set until
 * their project is loaded; tabs without a project are handled at once. Own tabs are at most marked
 * as exited, while the others are added to the home store or the project tab store, or unlisted if
 * nothing runs in them.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getProject } from '../../state/selectors/records.ts'
import { adoptShell, adoptTab } from './adoptShell.ts'
import { isShellRunning } from './isShellRunning.ts'
import { type ListedTab, readOrphanedTabs, unlistTab } from './listedTabs.ts'
import { distinctTitle, tabsOfScope } from './shellTabs.ts'
import { useHomeShellTabsStore } from './useHomeShellTabsStore.ts'
import { useShellTabStore } from './useShellTabStore.ts'

/**
 * Takes over the tabs of closed windows whose shells are still running. Also marks this window's project
 * actions as ended if their shells ended during a reload. Returns a function that cancels this.
 */
export function adoptOrphanedTabs(): () => void {
  let isWanted = true
  let stopWaiting = () => {}
  async function start() {
    const { tabs, runningTabs } = useShellTabStore.getState()
    const own = tabs.filter(({ id }) => runningTabs[id])
    const left = new Set<ListedTab>([...own, ...(await readOrphanedTabs())])
    // Handles the tabs whose project is already loaded. Hosts connect one after another, so the remaining
    // tabs are handled later.
    function takeKnown() {
      for (const tab of left) {
        if (tab.projectId !== undefined && !getProject(tab.projectId)) continue
        // Removed before the asynchronous work starts, so that the next change of the project list
        // doesn't handle the same tab again.
        left.delete(tab)
        ignoreFailure(own.some(({ id }) => id === tab.id) ? endWhenGone(tab) : take(tab, () => isWanted))
      }
    }
    // The caller may have cancelled while the list was being read. A subscription made after that
    // would never be ended, because `stopWaiting` has already been called.
    if (!isWanted || left.size === 0) return
    stopWaiting = useAppStore.subscribe((state) => state.projects, takeKnown)
    takeKnown()
  }
  ignoreFailure(start())
  return () => {
    isWanted = false
    stopWaiting()
  }
}

async function endWhenGone(tab: ListedTab): Promise<void> {
  if (!(await isShellRunning(tab.id, ownerOf(tab)))) useShellTabStore.getState().markShellExited(tab.id)
}

function ownerOf({ projectId }: ListedTab): string | undefined {
  const project = projectId === undefined ? undefined : getProject(projectId)
  return project && projectConnectionKey(project)
}

async function take(tab: ListedTab, isWanted: () => boolean): Promise<void> {
  const { id, projectId, splitId, runActionId } = tab
  const owner = ownerOf(tab)
  const [runs, splitRuns] = await Promise.all([
    isShellRunning(id, owner),
    splitId !== undefined && isShellRunning(splitId, owner),
  ])
  // This comes before the check for cancellation, so a tab without running shells leaves the
  // shared list in either case. A cancelled tab that still runs stays listed.
  if (!runs && !splitRuns) return unlistTab(tab)
  if (!isWanted()) return
  if (projectId === undefined) {
    adoptShell(id, owner)
    return useHomeShellTabsStore.setState(({ tabs, activeTabId }) => ({
      tabs: [...tabs, { ...tab, title: distinctTitle(tab.title, tabs) }],
      activeTabId: activeTabId ?? id,
    }))
  }
  // One surviving shell is enough to keep the tab. If only the split runs, `mainExited` is true
  // and `splitId` stays; if only the main shell runs, `splitId` is dropped.
  const taken = { ...tab, projectId, mainExited: !runs, splitId: splitRuns ? splitId : undefined }
  adoptTab(taken)
  useShellTabStore.setState(({ tabs }) => {
    const title = distinctTitle(taken.title, tabsOfScope(tabs, projectId, taken.worktreePath))
    return { tabs: [...tabs, { ...taken, title }] }
  })
  if (runActionId && runs) useShellTabStore.getState().markShellRunning(id)
}
