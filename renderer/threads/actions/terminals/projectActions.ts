import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Project, ProjectAction } from '../../../contracts/records/projects/project.ts'
import {
  useSharedSettingsStore,
  waitForSharedSettingsHydration,
} from '../../../contracts/settings/sharedSettingsStore.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import type { ShellTab, ShellTabs, Terminals } from '../../terminals.ts'
import { ports } from '../../ports.ts'
import { resolveWorktreeLocation } from '../input/locateThread.ts'
import { isSameFolder } from '../panels/closeFolderPanels.ts'
import { useTerminalOutputStore } from '../../../terminal/shell/useTerminalOutputStore.ts'

/** The run that each action's tab shows. An older one that ends later changes nothing. */
const currentRuns = new Map<string, symbol>()

/** Runs one of a project's own commands in a tab of its own, which keeps the output when the command is over. */
export function runProjectAction(projectId: string, actionId: string, worktreePath?: string): void {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  const action = project?.scripts?.actions?.find(({ id }) => id === actionId)
  const { terminals } = ports
  if (!project || !action || !terminals) return
  const shell = terminals.tabs.getState()
  const name = action.name || actionId
  const held = findActionTab(shell, projectId, actionId, worktreePath)
  const { id: tabId } = held ?? shell.addTab(projectId, name, worktreePath, actionId)
  shell.setActiveTab(tabId)
  shell.markShellRunning(tabId)
  useTerminalOutputStore.getState().clearOutput(tabId)
  ignoreFailure(showWhenWanted(shell, projectId, worktreePath))
  startRun(terminals, project, action, tabId, worktreePath)
}

export function stopProjectAction(projectId: string, actionId: string, worktreePath?: string): void {
  const { terminals } = ports
  const tab = terminals && findActionTab(terminals.tabs.getState(), projectId, actionId, worktreePath)
  if (tab) endRun(terminals, tab.id)
}

function startRun(
  terminals: Terminals,
  project: Project,
  { id, name, command }: ProjectAction,
  tabId: string,
  worktreePath: string | undefined,
): void {
  const run = Symbol(id)
  currentRuns.set(tabId, run)
  const end = () => {
    if (currentRuns.get(tabId) === run) endRun(terminals, tabId)
  }
  const { appendOutput, clearOutput } = useTerminalOutputStore.getState()
  const projectLocation = resolveWorktreeLocation(project.location, worktreePath)
  terminals.runShellScriptWithCompletion({
    shellId: tabId,
    script: command ?? '',
    locationKind: projectLocation.kind,
    remoteServerId: project.remoteServerId,
    onOutput: (text) => appendOutput(tabId, text),
    onReset: () => clearOutput(tabId),
    onCompleted: end,
    onExited: end,
  })
  const launched = terminals.launchShell(
    { shellId: tabId, projectLocation, ...(worktreePath && { worktreePath }) },
    name || id,
  )
  ignoreFailure(launched.then((isStarted) => (isStarted ? undefined : end())))
}

/** The tab stays: its output may be what the user ran the action for. */
function endRun({ tabs, closeShells }: Terminals, tabId: string): void {
  currentRuns.delete(tabId)
  tabs.getState().markShellExited(tabId)
  ignoreFailure(closeShells([tabId])) // The tab is marked as ended either way.
}

/** Until the settings are there, nobody knows whether the user wants to see it. */
async function showWhenWanted(shell: ShellTabs, projectId: string, worktreePath?: string): Promise<void> {
  await waitForSharedSettingsHydration()
  if (!useSharedSettingsStore.getState().autoShowTerminalPanel) return
  if (worktreePath) shell.openWorktreePanel(projectId, worktreePath)
  else shell.openPanel(projectId)
  if (isCompactLayout()) usePanelStore.getState().openMobileUtilityPage('terminal')
}

function findActionTab(
  { tabs }: ShellTabs,
  projectId: string,
  actionId: string,
  worktreePath?: string,
): ShellTab | undefined {
  return tabs.find((tab) => tab.runActionId === actionId && isSameFolder(tab, { projectId, worktreePath }))
}
