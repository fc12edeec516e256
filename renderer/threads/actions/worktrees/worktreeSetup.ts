import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { locationAtPath } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { watchProjectWorktree } from './watchProjectWorktrees.ts'
import { queueWorktreeOperation, worktreeOperationKey } from './worktreeOperations.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { isFolderTrusted } from '../../../runtime/client/isFolderTrusted.ts'
import { runShellScriptWithCompletion } from '../../../terminal/shell/runShellScript.ts'
import { scriptCommands } from '../../../terminal/shell/scriptLines.ts'
import { launchShell } from '../../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

/** Prepares a new worktree: watches its git state, and runs the project's setup script. */
export function setUpNewWorktree(
  project: Project,
  worktreePath: string,
  { trackGitState = true } = {},
): void {
  if (trackGitState) watchProjectWorktree(project, worktreePath)
  const script = project.scripts?.setupScript
  if (script) ignoreFailure(runWorktreeSetupScript(project, worktreePath, script))
}

/** Waits for the setup of other worktrees first. Resolves when the script has ended or was cancelled. */
export function runWorktreeSetupScript(
  project: Project,
  worktreePath: string,
  script: string,
  options: { openTerminalPanel?: boolean } = {},
): Promise<void> {
  return queueWorktreeOperation(worktreeOperationKey(project, worktreePath), () =>
    runWorktreeSetupShell(project, worktreePath, script, options),
  )
}

/** Runs the script in a terminal tab, where the user can watch and end it. Never rejects. */
export async function runWorktreeSetupShell(
  project: Project,
  worktreePath: string,
  script: string,
  { openTerminalPanel = true }: { openTerminalPanel?: boolean } = {},
): Promise<void> {
  if (scriptCommands(script).length === 0) return
  const projectLocation = locationAtPath(project.location, worktreePath)
  // The script may run code from the worktree's files, which may be a contributor's.
  if (!(await isFolderTrusted(projectLocation))) return
  const { id: shellId } = useShellTabStore.getState().addTab(project.id, t('Setup'), worktreePath)
  if (openTerminalPanel) showSetupTab(project.id, worktreePath, shellId)

  await new Promise<void>((resolve) => {
    let cancelScript = () => {}
    const finish = () => {
      stopWatchingTab()
      resolve()
    }
    const giveUp = () => {
      cancelScript()
      finish()
    }
    const stopWatchingTab = useShellTabStore.subscribe((state) => {
      if (!state.tabs.some((tab) => tab.id === shellId)) giveUp()
    })
    cancelScript = runShellScriptWithCompletion({
      shellId,
      script,
      locationKind: projectLocation.kind,
      remoteServerId: project.remoteServerId,
      onCompleted(exitCode, source) {
        finish()
        if (exitCode !== 0 && source !== 'lost')
          toast.danger(t('The setup script failed with exit code {exitCode}.', { exitCode }))
      },
    })
    const launched = launchShell(
      { shellId, projectLocation: project.location, worktreePath, windowsShellRuntime: 'powershell' },
      'setup shell',
    )
    ignoreFailure(launched.then((isStarted) => (isStarted ? undefined : giveUp())))
  })
}

function showSetupTab(projectId: string, worktreePath: string, tabId: string): void {
  const { openWorktreePanel, setActiveTab } = useShellTabStore.getState()
  if (useSharedSettingsStore.getState().autoShowTerminalPanel) openWorktreePanel(projectId, worktreePath)
  setActiveTab(tabId)
}
