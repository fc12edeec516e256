import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import {
  newShellCompletionToken,
  scriptCommands,
  scriptLineThatExits,
  scriptLineWithMarker,
  shellCompletionMarkerPrefix,
} from './scriptLines.ts'
import { ShellCompletionMarkerMatcher } from './ShellCompletionMarkerMatcher.ts'
import { closeShells, requestShellStart } from './startShell.ts'
import { writeWhenPromptReady } from './writeWhenPromptReady.ts'

export type ShellScript = {
  shellId: string
  script: string
  /** The kind of machine that runs the script. On Windows, the script is written for PowerShell. */
  locationKind: ProjectLocation['kind']
  remoteServerId?: string | undefined
  /**
   * Whether the shell ends even if the script fails. Set this if the page may be reloaded while the script
   * runs: only the shell's exit then shows that the script has ended.
   */
  alwaysExits?: boolean
  /**
   * Called once, for the first event that shows that the script has ended. The exit code is -1 if it is
   * unknown.
   */
  onCompleted: (exitCode: number, source: 'marker' | 'exit' | 'write-error' | 'lost') => void
  onOutput?: (data: string) => void
  /**
   * Called when all previous output is invalid, because another process has replaced the shell, or because
   * the whole output follows again.
   */
  onReset?: () => void
}

const CLEANUP_LIMIT_MS = 30_000

/** Types a command into the user's shell without changing it. Returns a function that cancels this. */
export function runShellScript(shellId: string, command: string, remoteServerId?: string): () => void {
  if (scriptCommands(command).length === 0) return () => undefined
  return writeWhenPromptReady({ shellId, data: `${command.trim()}\r`, remoteServerId })
}

/**
 * Runs a project's script and reports its result. After a failure, the shell stays open and shows the error.
 */
export function runShellScriptWithCompletion(run: ShellScript): () => void {
  const { shellId, script, remoteServerId } = run
  const token = newShellCompletionToken()
  const matcher = new ShellCompletionMarkerMatcher(shellCompletionMarkerPrefix(token))
  let isComplete = false
  function complete(exitCode: number | null, source: Parameters<ShellScript['onCompleted']>[1]) {
    if (isComplete || exitCode === null) return
    isComplete = true
    run.onCompleted(exitCode, source)
  }
  return writeWhenPromptReady({
    shellId,
    remoteServerId,
    data: `${scriptLineWithMarker(script, run.locationKind === 'windows', token)}${run.alwaysExits ? '; exit' : ''}\r`,
    onReset() {
      matcher.reset()
      run.onReset?.()
    },
    onOutput(chunk) {
      run.onOutput?.(chunk)
      complete(matcher.push(chunk), 'marker')
    },
    onSnapshot({ data }) {
      run.onReset?.()
      run.onOutput?.(data)
      complete(matcher.replace(data), 'marker')
    },
    onExited: (exitCode) => complete(exitCode ?? -1, 'exit'),
    onWriteError: () => complete(-1, 'write-error'),
    onLost: () => complete(-1, 'lost'),
  })
}

/**
 * Runs a script in a hidden shell and returns its exit code. Rejects if the script can't run or takes too
 * long.
 */
export async function runCleanupShell(
  shellId: string,
  location: ProjectLocation,
  script: string,
): Promise<number> {
  if (scriptCommands(script).length === 0) return 0
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    return await new Promise<number>((resolve, reject) => {
      timer = setTimeout(
        () => reject(new Error(`Timed out waiting for cleanup shell ${shellId}.`)),
        CLEANUP_LIMIT_MS,
      )
      writeWhenPromptReady({
        shellId,
        data: `${scriptLineThatExits(script, location.kind === 'windows')}\r`,
        remoteServerId: location.remoteServerId,
        onExited: (exitCode) => resolve(exitCode ?? -1),
        onWriteError: reject,
      })
      requestShellStart({ shellId, projectLocation: location, windowsShellRuntime: 'powershell' }).catch(
        reject,
      )
    })
  } finally {
    clearTimeout(timer)
    void closeShells([shellId])
  }
}
