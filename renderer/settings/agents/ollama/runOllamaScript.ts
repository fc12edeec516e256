import type { Project } from '../../../contracts/records/projects/project.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { projectConnectionKey } from '../../../projects/machines/machine.ts'
import { runShellScriptWithCompletion } from '../../../terminal/shell/runShellScript.ts'
import { closeShell, closeShells, requestShellStart } from '../../../terminal/shell/startShell.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import type { OutputTracker } from './ollamaOutput.ts'

/** The machine that runs Ollama. */
export type OllamaPlace = { project: Project; remoteServerId?: string | undefined }

export type OllamaRun = {
  shellId: string
  /**
   * Stops the callbacks and closes the shell. If this rejects, the script may still be running, so call
   * `cancel` again.
   */
  cancel(): Promise<void>
}

type Script = {
  name: string
  text: string
  tracker: OutputTracker
  onOutput?: () => void
  /** `startError` is set if the shell couldn't be started. */
  onComplete(end: { isSuccess: boolean; exitCode: number; startError?: string }): void
}

/** Runs a script in a hidden shell, and closes the shell when the script ends. */
export function runOllamaScript(
  { project, remoteServerId = projectConnectionKey(project) }: OllamaPlace,
  script: Script,
): OllamaRun {
  const { tracker } = script
  const shellId = `${script.name}:${crypto.randomUUID()}`
  const projectLocation = { ...project.location, ...(remoteServerId && { remoteServerId }) }
  let state: 'running' | 'completed' | 'cancelled' = 'running'
  let closing: Promise<void> | undefined
  // Whether the next output replaces everything that was received before. The terminal sends a reset first,
  // and then its whole text again.
  let isRedrawn = false

  function complete(end: Parameters<Script['onComplete']>[0]) {
    if (state !== 'running') return
    state = 'completed'
    stopWatching()
    script.onComplete(end)
    void closeShells([shellId])
  }

  const stopWatching = runShellScriptWithCompletion({
    shellId,
    remoteServerId,
    script: script.text,
    locationKind: projectLocation.kind,
    onReset() {
      tracker.reset()
      isRedrawn = true
    },
    onOutput(chunk) {
      if (isRedrawn) tracker.replace(chunk)
      else tracker.push(chunk)
      isRedrawn = false
      script.onOutput?.()
    },
    onCompleted: (exitCode, source) =>
      complete({ isSuccess: source === 'marker' && exitCode === 0, exitCode }),
  })
  requestShellStart({ shellId, projectLocation, startInHome: true, windowsShellRuntime: 'powershell' }).catch(
    (error: unknown) =>
      complete({ isSuccess: false, exitCode: -1, startError: translateErrorMessage(error) }),
  )

  return {
    shellId,
    cancel() {
      if (state === 'completed') return Promise.resolve()
      state = 'cancelled'
      stopWatching()
      return (closing ??= closeShell(shellId).catch((error: unknown) => {
        closing = undefined
        throw error
      }))
    },
  }
}

/** Returns the reason why no Ollama script can run on the host, or undefined if it can. */
export function whyOllamaIsOutOfReach(host: AgentHostAdapter): string | undefined {
  const { isRemote, canOperateTerminal = !isRemote, canReadTerminal = !isRemote } = host
  if (!host.isOnline) return t('That machine is offline.')
  if (!host.canWrite) return t("This device isn't allowed to change that machine's settings.")
  if (!canOperateTerminal || !canReadTerminal)
    return t("This needs a terminal on that machine, which this device isn't allowed to use.")
  return host.machineProject ? undefined : t('Add a project on that machine first.')
}
