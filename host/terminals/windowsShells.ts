import { existsSync } from 'node:fs'
import { win32 } from 'node:path'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'

export type WindowsShell = { kind: 'pwsh' | 'powershell' | 'cmd'; path: string; version?: string }
export type ShellSettings = Pick<SharedSettings, 'windowsShellPath' | 'windowsShellArguments'>

/** Returns the installed Windows shells, best first. Empty on other systems. */
export function findWindowsShells(
  env = process.env,
  exists: (path: string) => boolean = existsSync,
): WindowsShell[] {
  const { ProgramFiles, SystemRoot, PATH = '' } = env
  if (!SystemRoot) return []
  const pwshFolders = [ProgramFiles && win32.join(ProgramFiles, 'PowerShell', '7'), ...PATH.split(';')]
  const shells: WindowsShell[] = [
    ...pwshFolders.flatMap((folder) =>
      folder ? { kind: 'pwsh' as const, path: win32.join(folder, 'pwsh.exe') } : [],
    ),
    {
      kind: 'powershell',
      path: win32.join(SystemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    },
    { kind: 'cmd', path: win32.join(SystemRoot, 'System32', 'cmd.exe') },
  ]
  return shells.filter((shell) => findByPath(shells, shell.path) === shell && exists(shell.path))
}

/** Returns the chosen shell, or the best one if it is "auto" or no longer installed. */
export function chooseWindowsShell(shells: readonly WindowsShell[], chosenPath: string): WindowsShell {
  return findByPath(shells, chosenPath) ?? shells[0] ?? { kind: 'powershell', path: 'powershell.exe' }
}

/**
 * Returns the shell for a new terminal on Windows. Set `needsPowerShell` if a PowerShell command will be
 * typed into it, because the user may prefer `cmd`, which can't run that.
 */
export function windowsTerminalShell(
  shells: readonly WindowsShell[],
  { windowsShellPath, windowsShellArguments }: ShellSettings,
  needsPowerShell = false,
) {
  const chosen = chooseWindowsShell(shells, windowsShellPath)
  if (needsPowerShell && chosen.kind === 'cmd')
    return { file: chooseWindowsShell(shells, 'auto').path, args: ['-NoLogo'] }
  const { kind, path } = chosen
  // Double quotes group words into one argument. Backslashes aren't escapes, since paths contain them.
  const own = windowsShellArguments.match(/(?:"[^"]*"|\S)+/g)?.map((word) => word.replaceAll('"', '')) ?? []
  return { file: path, args: kind === 'cmd' ? own : ['-NoLogo', ...own] }
}

const findByPath = (shells: readonly WindowsShell[], path: string) =>
  shells.find((shell) => shell.path.toLowerCase() === path.toLowerCase())
