import { existsSync } from 'node:fs'
import { userInfo } from 'node:os'
import { basename } from 'node:path'
import { typedPath } from '../relativeFolders.ts'
import type { ShellIntegration } from './shellIntegration.ts'
import type { TerminalCommand } from './terminal.ts'
import { userEnvironment } from './userEnvironment.ts'
import { findWindowsShells, type ShellSettings, windowsTerminalShell } from './windowsShells.ts'

/** Returns the command that starts the user's shell, as a terminal program would. */
export function userShell(
  integration: ShellIntegration,
  settings: ShellSettings,
  needsPowerShell = false,
): Pick<TerminalCommand, 'file' | 'args' | 'env'> {
  const env: Record<string, string> = { ...userEnvironment(typedPath()), COLORTERM: 'truecolor' }
  if (process.platform === 'win32')
    return { ...windowsTerminalShell(findWindowsShells(), settings, needsPowerShell), env }

  // `SHELL` may name a shell that has been uninstalled.
  const named = env.SHELL && existsSync(env.SHELL) ? env.SHELL : userInfo().shell
  const file = named && existsSync(named) ? named : '/bin/sh'
  // Terminals on macOS start login shells, so users configure their shells for that.
  const login = process.platform === 'darwin' ? ['-l'] : []
  switch (basename(file)) {
    case 'bash':
      return { file, args: login.length > 0 ? login : ['--rcfile', integration.bashStart], env }
    case 'zsh': {
      const { ZDOTDIR = '' } = env
      return { file, args: login, env: { ...env, ZDOTDIR: integration.zshFolder, QUORVANE_ZDOTDIR: ZDOTDIR } }
    }
    default:
      return { file, args: login, env }
  }
}
