import { useEffect, useRef } from 'react'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import type { TerminalSize } from '../contracts/wire/terminalWatch.ts'
import { t } from '../frame/text/t.ts'
import { projectLabel } from '../projects/projectLabel.ts'
import { pathBaseName } from '../runtime/values/fileTypes.ts'
import { TrackedSurface } from '../shell/analytics/SurfaceTracking.tsx'
import { useAppStore } from '../state/app/store.ts'
import { getProject, projectsById } from '../state/selectors/records.ts'
import { closeProjectTerminalTab } from '../threads/actions/terminals/projectTerminal.ts'
import { handleShellExited } from '../threads/actions/terminals/shellEvents.ts'
import {
  MobileTerminalPage,
  type TerminalLayoutProps,
  TerminalSidebarLayout,
  TerminalTabBarLayout,
} from './panels/terminalLayouts.tsx'
import type { PanelTab } from './panels/TerminalPaneStack.tsx'
import { mayEndShells } from './shell/mayEndShells.ts'
import { isShellStarted } from './shell/shellStartRecords.ts'
import { tabsOfScope, terminalScopeLabel } from './shell/shellTabs.ts'
import { closeShells, startTrackedShell } from './shell/startShell.ts'
import { useShellTabStore } from './shell/useShellTabStore.ts'

type Props = {
  visible?: boolean
  hideHeader?: boolean
  positionOverride?: 'mobile'
  /** Called when the user has closed the folder's last tab. */
  onEmpty?: () => void
}

/** The terminal panel of one project folder or worktree. */
export function DevTerminalPanel({ visible = true, hideHeader, positionOverride, onEmpty }: Props) {
  const position = useSharedSettingsStore((settings) => settings.terminalPosition)
  const tabs = useShellTabStore((state) => state.tabs)
  const activeTabId = useShellTabStore((state) => state.activeTabId)
  const projectId = useShellTabStore((state) => state.activeProjectId)
  const worktreePath = useShellTabStore((state) => state.activeWorktreePath) ?? undefined
  const project = useAppStore(({ projects }) => projectsById(projects).get(projectId ?? ''))
  const section = useFadeOnChange(project && `${project.id}\0${worktreePath}`)
  const { addTab, setActiveTab, splitTab, closeSplit, updateTabTitle } = useShellTabStore.getInitialState()
  const projectTabs = tabsOfScope(tabs, projectId, worktreePath)

  async function closeTab({ id }: PanelTab) {
    const find = () => useShellTabStore.getState().tabs.find((each) => each.id === id)
    const asked = find()
    const isWanted = asked && (await mayEndShells([asked.id, asked.splitId]))
    // While the user was asked whether to end the shell, it may have ended by itself, so look for its tab
    // again.
    const tab = isWanted && find()
    if (!tab) return
    void closeShells([tab.splitId, tab.id])
    if (
      closeProjectTerminalTab(tab, { panelShowsTab: true, position: positionOverride ? 'bottom' : position })
    )
      onEmpty?.()
  }

  async function toggleSplit({ id, splitId }: PanelTab) {
    if (!splitId) splitTab(id)
    else if (await mayEndShells([splitId])) void closeShells([closeSplit(id)])
  }

  const layout: TerminalLayoutProps = {
    tabs,
    projectTabs,
    visible,
    activeTab: projectTabs.find(({ id }) => id === activeTabId) ?? projectTabs.at(-1),
    activeScopeLabel: project && terminalScopeLabel(projectLabel(project), worktreePath),
    onSelect: setActiveTab,
    onAdd: () =>
      project &&
      setActiveTab(addTab(project.id, pathBaseName(worktreePath ?? '') || project.name, worktreePath).id),
    onCloseTab: (tab) => void closeTab(tab),
    onToggleSplit: (tab) => void toggleSplit(tab),
    onTitleChange: updateTabTitle,
    onTerminalResize: startShellOfTab,
    onTerminalExited: endShellOfTab,
  }
  return (
    <section ref={section} aria-label={t('Terminal')} className="size-full">
      {/* Measures how long the terminal is visible. The side panel does this for its own tabs. */}
      <TrackedSurface surface="terminal" lane="panel" active={visible && !hideHeader} />
      {positionOverride ? (
        <MobileTerminalPage {...layout} />
      ) : position === 'bottom' ? (
        <TerminalSidebarLayout {...layout} />
      ) : (
        <TerminalTabBarLayout {...layout} hideHeader={hideHeader} />
      )}
    </section>
  )
}

/**
 * Starts a tab's shell as soon as the size of its terminal is known. The shells of project actions are
 * started elsewhere.
 */
function startShellOfTab(shellId: string, initialSize: TerminalSize): void {
  const tab = useShellTabStore
    .getState()
    .tabs.find(({ id, splitId }) => id === shellId || splitId === shellId)
  const project = tab && getProject(tab.projectId)
  if (!project || isShellStarted(shellId) || (tab.id === shellId && (tab.runActionId || tab.mainExited)))
    return
  const { worktreePath } = tab
  const { location: projectLocation } = project
  void startTrackedShell({ shellId, projectLocation, initialSize, ...(worktreePath && { worktreePath }) })
}

/**
 * Handles the end of a shell. Also needed for one that ended while the page was reloading, because no event
 * reports that.
 */
function endShellOfTab(shellId: string): void {
  const isAction = useShellTabStore
    .getState()
    .tabs.some(({ id, runActionId }) => id === shellId && runActionId)
  handleShellExited(shellId)
  // Don't close the shell of a project action. The host then keeps its output, which is shown again after a
  // reload.
  if (!isAction) void closeShells([shellId])
}

/** Fades the panel in when it switches to another folder. */
function useFadeOnChange(key: string | undefined) {
  const element = useRef<HTMLElement>(null)
  const shownKey = useRef(key)
  useEffect(() => {
    const hasChanged = key && shownKey.current && key !== shownKey.current
    shownKey.current = key
    if (!hasChanged || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    element.current?.animate({ opacity: [0, 1] }, { duration: 150, easing: 'ease-out' })
  }, [key])
  return element
}
