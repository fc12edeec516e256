import { spawn, type StdioOptions } from 'node:child_process'
import { endGroup, endWithHost, OWN_GROUP } from '../processGroup.ts'
import { scriptCommand } from '../terminals/scriptCommand.ts'
import { chooseWindowsShell, findWindowsShells } from '../terminals/windowsShells.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import type { Place } from '../trust/trustedPlace.ts'

type Options = {
  cwd: Place
  limitMs: number
  /** The shell that the user has chosen for commands without a terminal. Only used on Windows. */
  windowsShellPath: string
  signal?: AbortSignal | undefined
  /** Called with the script's output. */
  onOutput?: (text: string) => void
}

/**
 * Runs a project's script and returns whether it succeeded. Except on Windows, scripts run in bash,
 * whatever the user's shell is.
 */
export function runProjectScript(script: string, options: Options): Promise<boolean> {
  const { cwd, limitMs, windowsShellPath, signal, onOutput } = options
  const output = onOutput ? 'pipe' : 'ignore'
  const stdio: StdioOptions = ['ignore', output, output]
  const windowsShell =
    process.platform === 'win32' ? chooseWindowsShell(findWindowsShells(), windowsShellPath) : undefined
  const { file, args, env, isVerbatim } = scriptCommand(script, windowsShell)
  const child = spawn(file, args, {
    cwd,
    env: { ...userEnvironment(), ...env },
    stdio,
    windowsHide: true,
    windowsVerbatimArguments: isVerbatim,
    ...OWN_GROUP,
  })
  endWithHost(child)
  for (const stream of [child.stdout, child.stderr]) stream?.setEncoding('utf8').on('data', onOutput!)
  return new Promise((resolve) => {
    const end = (outcome?: unknown) => {
      clearTimeout(limit)
      signal?.removeEventListener('abort', end)
      endGroup(child)
      resolve(outcome === 0)
    }
    const limit = setTimeout(end, limitMs)
    child.once('exit', end).once('error', end)
    signal?.addEventListener('abort', end)
    if (signal?.aborted) end()
  })
}
