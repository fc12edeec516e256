import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { locationAtPath } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { watchProjectWorktree } from './watchProjectWorktrees.ts'
import { hashFnv1a32 } from './hashFnv1a32.ts'
import {
  normalizeWorktreePathKey,
  queueWorktreeOperation,
  worktreeOperationKey,
} from './worktreeOperations.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { onRemoteTerminalExited } from '../../../terminal/feed/terminalFeeds.ts'
import { runShellScriptWithCompletion } from '../../../terminal/shell/runShellScript.ts'
import { scriptCommands } from '../../../terminal/shell/scriptLines.ts'
import { beginShellStart } from '../../../terminal/shell/shellStartRecords.ts'
import { launchShell } from '../../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

/** Makes a new worktree ready for work: shows its git state, and runs what the project wants run there. */
export function setUpNewWorktree(
  project: Project,
  worktreePath: string,
  { trackGitState = true } = {},
): void {
  if (trackGitState) watchProjectWorktree(project, worktreePath)
  const script = project.scripts?.setupScript
  if (script) ignoreFailure(runWorktreeSetupScript(project, worktreePath, script))
}

/** Waits for the setups of other worktrees. Resolves when the script is over, or will not run any more. */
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

/** Runs the script in a terminal tab, where the user can see and end it. Never rejects. */
export async function runWorktreeSetupShell(
  project: Project,
  worktreePath: string,
  script: string,
  { openTerminalPanel = true }: { openTerminalPanel?: boolean } = {},
): Promise<void> {
  if (scriptCommands(script).length === 0) return
  const { id: shellId } = useShellTabStore.getState().addTab(project.id, t('Setup'), worktreePath)
  if (openTerminalPanel) showSetupTab(project.id, worktreePath, shellId)
  const projectLocation = locationAtPath(project.location, worktreePath)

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
      onCompleted(exitCode) {
        finish()
        if (exitCode !== 0)
          toast.danger(t('The setup script failed with exit code {exitCode}.', { exitCode }))
      },
    })
    const launched = launchShell({ shellId, projectLocation, worktreePath }, 'setup shell')
    ignoreFailure(launched.then((isStarted) => (isStarted ? undefined : giveUp())))
  })
}

/** Shows the setup that a host runs in a worktree, if it still does. */
export async function attachWorktreeSetupShell(project: Project, worktreePath: string): Promise<void> {
  const script = project.scripts?.setupScript
  if (scriptCommands(script ?? '').length === 0) return
  const shellId = worktreeSetupShellId(project, worktreePath)
  let hasExited = false
  const stopWatching = onRemoteTerminalExited((exitedId) => (hasExited ||= exitedId === shellId))
  const snapshot = await callHost('readTerminalSnapshot', { threadId: shellId }).catch(() => null)
  stopWatching()
  if (snapshot?.processState !== 'running' || hasExited) return
  beginShellStart(shellId)
  useShellTabStore.getState().ensureTrackedShellTab(shellId, project.id, t('Setup'), worktreePath)
  showSetupTab(project.id, worktreePath, shellId, { takesOpenPanel: true })
}

/** The same in every window, so that each finds a setup that another one started. */
export function worktreeSetupShellId(project: Project, worktreePath: string): string {
  const pathKey = normalizeWorktreePathKey(worktreePath, project.location.kind === 'windows')
  const hash = hashFnv1a32(`${project.id}\0${pathKey}`)
  return `shell:worktree-setup:${hash.toString(16).padStart(8, '0')}`
}

function showSetupTab(
  projectId: string,
  worktreePath: string,
  tabId: string,
  { takesOpenPanel = false } = {},
): void {
  const { isOpen, openWorktreePanel, setActiveTab } = useShellTabStore.getState()
  if (useSharedSettingsStore.getState().autoShowTerminalPanel || (takesOpenPanel && isOpen))
    openWorktreePanel(projectId, worktreePath)
  setActiveTab(tabId)
}
