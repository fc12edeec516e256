import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { resolveCommandTarget } from '../../shell/commands/resolveCommandTarget.ts'
import { useAppStore } from '../../state/app/store.ts'
import { adoptShell } from '../../terminal/shell/adoptShell.ts'
import { isShellRunning } from '../../terminal/shell/isShellRunning.ts'
import { watchRoutedTerminal } from '../../terminal/feed/watchRoutedTerminal.ts'
import { newShellCompletionToken } from '../../terminal/shell/scriptLines.ts'
import { ShellCompletionMarkerMatcher } from '../../terminal/shell/ShellCompletionMarkerMatcher.ts'
import { closeShells, requestShellStart } from '../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'
import { writeWhenPromptReady } from '../../terminal/shell/writeWhenPromptReady.ts'
import { type UnfinishedRun, useUnfinishedRun } from '../../terminal/sign-in/unfinishedRun.ts'
import {
  type LoginTerminalSession,
  useLoginTerminalStore,
} from '../../terminal/sign-in/useLoginTerminalStore.ts'
import { type SigningIn, startProviderLoginWatcher } from '../providerLoginWatchers.ts'
import { detectAgents } from '../statuses/detectAgents.ts'
import { loginMarkerPrefix, wrapCommandWithCompletionMarker } from './runCommandLines.ts'

type TerminalRun = Pick<LoginTerminalSession, 'label' | 'purpose'> & {
  project: Project
  /** Pass this for agents whose sign-in can only be detected by their status. */
  agent?: SigningIn | undefined
  command: string
  /** The error message if the command can't be started for an unknown reason. */
  startFailure: string
  /** Called once. The exit code is -1 if the end of the command wasn't detected. */
  onSettled: (exitCode: number) => void
}

const TIME_LIMIT_MS = 600_000
const CLOSE_AFTER_MS = 1200

/**
 * Runs a command in a new shell. Shows the shell in an overlay, except for updates. The overlay stays open if
 * the command fails.
 */
export function startTerminalRun(asked: TerminalRun) {
  const { label, purpose, project, agent, command, startFailure, onSettled } = asked
  const shellId = `${purpose}:${crypto.randomUUID()}`
  const hostKey = projectConnectionKey(project)
  const projectLocation = { ...project.location, ...(hostKey && { remoteServerId: hostKey }) }
  const nonce = newShellCompletionToken('xv')
  const run = followRun({ shellId, label, purpose, projectLocation, nonce, agent }, onSettled)
  const data = `${wrapCommandWithCompletionMarker(command, projectLocation.kind === 'windows', nonce)}\r`
  writeWhenPromptReady({
    shellId,
    data,
    remoteServerId: hostKey,
    onWriteError: () => run.complete(-1),
  })
  run.show()
  requestShellStart({ shellId, projectLocation, startInHome: true, windowsShellRuntime: 'powershell' }).catch(
    (error: unknown) => {
      const isTold = purpose !== 'update' && !run.isSettled()
      if (isTold && error instanceof Error) showFailure(error)
      else if (isTold) toast.danger(startFailure)
      run.end(-1)
    },
  )
  return { shellId, hostKey, end: run.end }
}

/** Shows the sign-in or installation again that was open before a reload, if its shell is still running. */
export async function resumeTerminalRun(): Promise<void> {
  const { run: left } = useUnfinishedRun.getState()
  if (!left) return
  const { remoteServerId: hostKey } = left.projectLocation
  const isLeft = await isShellRunning(left.shellId, hostKey)
  if (useUnfinishedRun.getState().run !== left) return
  // The code that started the command would refresh the agents afterwards, but it was lost when the page was
  // reloaded. So do that here.
  const refresh = () => ignoreFailure(detectAgents(hostKey, []))
  if (isLeft) {
    adoptShell(left.shellId, hostKey)
    followRun(left, refresh).show()
  } else {
    useUnfinishedRun.setState({ run: undefined })
    refresh()
  }
}

type Followed = Omit<UnfinishedRun, 'purpose'> & Pick<TerminalRun, 'purpose'>

function followRun(run: Followed, onSettled: TerminalRun['onSettled']) {
  const { shellId, label, purpose, projectLocation, nonce, agent } = run
  const { remoteServerId } = projectLocation
  const matcher = new ShellCompletionMarkerMatcher(loginMarkerPrefix(nonce))
  const overlay = useLoginTerminalStore.getState
  let isSettled = false
  let hasStarted = false

  function settle(exitCode: number) {
    if (isSettled) return
    isSettled = true
    clearTimeout(timeLimit)
    stopWatching()
    stopAwaitingSignIn?.()
    onSettled(exitCode)
  }
  function end(exitCode: number) {
    settle(exitCode)
    if (useUnfinishedRun.getState().run?.shellId === shellId) useUnfinishedRun.setState({ run: undefined })
    if (overlay().active?.shellId === shellId) overlay().close()
    else void closeShells([shellId])
  }
  function complete(exitCode: number | null) {
    if (exitCode === null || isSettled) return
    if (purpose === 'update') return end(exitCode)
    settle(exitCode)
    if (exitCode === 0) setTimeout(end, CLOSE_AFTER_MS, 0)
    else overlay().markFailed(shellId, exitCode)
  }

  // Signing in has no time limit, because the user may need long for it.
  const timeLimit = purpose === 'login' ? undefined : setTimeout(complete, TIME_LIMIT_MS, -1)
  const stopWatching = watchRoutedTerminal(
    shellId,
    {
      onOutput: (chunk) => complete(matcher.push(chunk)),
      onSnapshot({ data }) {
        hasStarted = true
        complete(matcher.replace(data))
      },
      onReset: () => matcher.reset(),
      onExited: () => complete(-1),
      // After a restart, the host no longer has this shell and will never report its end, so stop waiting.
      onWatchError: ({ code }) => complete(hasStarted && code === 'not-found' ? -1 : null),
    },
    remoteServerId,
  )
  const stopAwaitingSignIn =
    agent &&
    startProviderLoginWatcher({
      status: agent,
      project: { remoteServerId },
      onAuthenticated: () => end(0),
    })
  function show() {
    if (purpose === 'update') return
    overlay().open({ shellId, label, purpose, projectLocation, onForceClose: () => end(-1) })
    useUnfinishedRun.setState({ run: { shellId, label, purpose, projectLocation, nonce, agent } })
  }
  return { end, complete, show, isSettled: () => isSettled }
}

/**
 * Returns a project in which to run a command that doesn't belong to any project. Prefers the one that the
 * user is looking at.
 */
export function resolveLoginProject(): Project | undefined {
  const { projects } = useAppStore.getState()
  const { activeProjectId } = useShellTabStore.getState()
  return projects.find(({ id }) => id === activeProjectId) ?? resolveCommandTarget().project ?? projects[0]
}
