import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { waitForSharedSettingsHydration } from '../../contracts/settings/sharedSettingsStore.ts'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { onHostReached } from '../../runtime/connections/onHostReached.ts'
import {
  beginShellStart,
  forgetShellStart,
  noteFailedStart,
  rollbackShellStart,
} from './shellStartRecords.ts'
import { cancelPendingShellWrite } from './writeWhenPromptReady.ts'

export type ShellStartRequest = {
  shellId: string
  projectLocation: ProjectLocation
  worktreePath?: string | undefined
  startInHome?: boolean
  initialSize?: TerminalSize
  /**
   * Set for commands built by `scriptLines.ts`, which need PowerShell even if the user prefers another shell.
   */
  windowsShellRuntime?: 'powershell'
}

const startsInFlight = new Map<string, Promise<unknown>>()

/** Starts a shell. If it is already running, the host does nothing. */
export async function requestShellStart(request: ShellStartRequest): Promise<void> {
  const start = Promise.allSettled([waitForSharedSettingsHydration()]).then(() =>
    callHost('startShell', request),
  )
  startsInFlight.set(request.shellId, start)
  try {
    await start
  } finally {
    if (startsInFlight.get(request.shellId) === start) startsInFlight.delete(request.shellId)
  }
}

/**
 * Starts the shell of a tab. If that fails, the tab's terminal shows the reason. The start is tried again
 * when the terminal's size changes.
 */
export async function startTrackedShell(request: ShellStartRequest): Promise<void> {
  const { shellId } = request
  const token = beginShellStart(shellId)
  try {
    await requestShellStart(request)
  } catch (error) {
    if (rollbackShellStart(shellId, token)) noteFailedStart(shellId, translateErrorMessage(error))
  }
}

/** Starts a shell for a script. If that fails, shows the error and returns false. */
export async function launchShell(request: ShellStartRequest, label: string): Promise<boolean> {
  const token = beginShellStart(request.shellId)
  try {
    await requestShellStart(request)
    return true
  } catch (error) {
    if (!rollbackShellStart(request.shellId, token)) return false
    cancelPendingShellWrite(request.shellId)
    if (error instanceof Error) showFailure(error)
    else toast.danger(t("The terminal for {label} couldn't start.", { label }))
    return false
  }
}

export function forgetLaunchedShell(shellId: string): void {
  forgetShellStart(shellId)
  cancelPendingShellWrite(shellId)
}

/** Closes shells. Never rejects, because the window drops the tabs of these shells in any case. */
export async function closeShells(shellIds: readonly (string | undefined)[]): Promise<void> {
  const ids = [...new Set(shellIds)].filter((id) => id !== undefined)
  await Promise.all(
    ids.map((id) =>
      closeShell(id).catch((error: unknown) => {
        if (isHostConnectionError(error)) closeOnceReached(id)
      }),
    ),
  )
}

/** Closes a shell as soon as its host can be reached. Otherwise it would keep running without a tab. */
function closeOnceReached(shellId: string): void {
  const stopWaiting = onHostReached(() => {
    callHost('closeThread', { threadId: shellId }).then(
      stopWaiting,
      (error: unknown) => isHostConnectionError(error) || stopWaiting(),
    )
  })
}

export async function closeShell(shellId: string): Promise<void> {
  forgetLaunchedShell(shellId)
  // Wait for a pending start. If the host handled the close request first, the shell would stay open.
  await Promise.allSettled([startsInFlight.get(shellId)])
  await callHost('closeThread', { threadId: shellId })
}
