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
  /** Shells of Windows speak another language. */
  locationKind: ProjectLocation['kind']
  remoteServerId?: string | undefined
  /** Also after a failure. A page that was reloaded meanwhile learns of the end only so. */
  alwaysExits?: boolean
  /** Called once, at the first of these. The code is -1 when none is known. */
  onCompleted: (exitCode: number, source: 'marker' | 'exit' | 'write-error' | 'lost') => void
  onOutput?: (data: string) => void
  /** What was passed on so far no longer counts. */
  onReset?: () => void
}

const CLEANUP_LIMIT_MS = 30_000

/** Types a command as it stands, in the language of the user's shell. The answer takes it back. */
export function runShellScript(shellId: string, command: string, remoteServerId?: string): () => void {
  if (scriptCommands(command).length === 0) return () => undefined
  return writeWhenPromptReady({ shellId, data: `${command.trim()}\r`, remoteServerId })
}

/** Runs a project's script and tells how it ended. After a failure the shell stays, with the error on screen. */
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

/** Runs a script in a shell that nobody sees. Answers its exit code; rejects when it can't run or takes too long. */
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
