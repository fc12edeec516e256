import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Project, ProjectAction } from '../../../contracts/records/projects/project.ts'
import {
  useSharedSettingsStore,
  waitForSharedSettingsHydration,
} from '../../../contracts/settings/sharedSettingsStore.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { isSameFolder } from '../panels/closeFolderPanels.ts'
import { useTerminalOutputStore } from '../../../terminal/shell/useTerminalOutputStore.ts'
import { t } from '../../../frame/text/t.ts'
import { clearSubjectFailure, showSubjectFailure } from '../../../frame/toast/subjectFailure.ts'
import { adoptTab } from '../../../terminal/shell/adoptShell.ts'
import { runShellScriptWithCompletion } from '../../../terminal/shell/runShellScript.ts'
import type { ShellTab } from '../../../terminal/shell/shellTabs.ts'
import { closeShells, launchShell } from '../../../terminal/shell/startShell.ts'
import { type ShellTabs, useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

/** Runs one of the project's own commands in a separate tab, which keeps the output afterwards. */
export function runProjectAction(projectId: string, actionId: string, worktreePath?: string): void {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  const action = project?.scripts?.actions?.find(({ id }) => id === actionId)
  if (!project || !action) return
  const shell = useShellTabStore.getState()
  const name = action.name || actionId
  const held = findActionTab(shell, projectId, actionId, worktreePath)
  if (held) endHeldRun(held)
  if (held) useTerminalOutputStore.getState().clearOutput(held.id)
  const tabId = held ? shell.renewTab(held.id) : shell.addTab(projectId, name, worktreePath, actionId).id
  shell.setActiveTab(tabId)
  shell.markShellRunning(tabId)
  ignoreFailure(showWhenWanted(shell, projectId, worktreePath))
  startRun(project, action, tabId, worktreePath)
}

export function stopProjectAction(projectId: string, actionId: string, worktreePath?: string): void {
  const tab = findActionTab(useShellTabStore.getState(), projectId, actionId, worktreePath)
  if (tab) endHeldRun(tab)
}

/**
 * Stops the command that is running in a tab. First finds out which host runs the tab's shell, because the
 * window has lost that information if it was reloaded.
 */
function endHeldRun(tab: ShellTab): void {
  adoptTab(tab)
  endRun(tab.id)
}

function startRun(
  project: Project,
  { id, name, command }: ProjectAction,
  tabId: string,
  worktreePath: string | undefined,
): void {
  const { appendOutput, clearOutput } = useTerminalOutputStore.getState()
  const subject = `action:${project.id}:${worktreePath ?? ''}:${id}`
  clearSubjectFailure(subject)
  runShellScriptWithCompletion({
    shellId: tabId,
    script: command ?? '',
    locationKind: project.location.kind,
    remoteServerId: project.remoteServerId,
    alwaysExits: true,
    onOutput: (text) => appendOutput(tabId, text),
    onReset: () => clearOutput(tabId),
    onCompleted(exitCode, source) {
      // If the command has ended, the shell ends by itself. Don't close it, because the host then keeps its
      // output, which is shown again after a reload.
      if (source === 'marker' || source === 'exit') useShellTabStore.getState().markShellExited(tabId)
      else endRun(tabId)
      if (exitCode !== 0 && source !== 'lost')
        showSubjectFailure(
          subject,
          t('{name} failed with exit code {exitCode}.', { name: name || id, exitCode }),
        )
    },
  })
  const launched = launchShell(
    {
      shellId: tabId,
      projectLocation: project.location,
      windowsShellRuntime: 'powershell',
      ...(worktreePath && { worktreePath }),
    },
    name || id,
  )
  ignoreFailure(launched.then((isStarted) => (isStarted ? undefined : endRun(tabId))))
}

/**
 * Closes the shell of a project action, but keeps its tab, because the output may be what the user ran the
 * action for.
 */
function endRun(tabId: string): void {
  useShellTabStore.getState().markShellExited(tabId)
  void closeShells([tabId])
}

/** Shows the terminal panel, unless the user has disabled this. Waits for the settings first. */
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
