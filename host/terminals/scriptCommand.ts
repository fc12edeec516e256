import { USER_FUNCTIONS } from '../../renderer/contracts/wire/userFunctions.ts'
import type { WindowsShell } from './windowsShells.ts'

type ScriptCommand = { file: string; args: string[]; env?: Record<string, string>; isVerbatim?: boolean }

/**
 * Runs each statement by itself, because PowerShell continues after a failed program, and older
 * versions have no option to change that. The script is passed in an environment variable, so that its
 * quotes can't break the command.
 */
const EACH_STATEMENT = [
  "$ErrorActionPreference = 'Stop'",
  'foreach ($statement in [ScriptBlock]::Create($env:QUORVANE_SCRIPT).Ast.EndBlock.Statements) {' +
    ' $global:LASTEXITCODE = 0;' +
    ' . ([ScriptBlock]::Create($statement.Extent.Text));' +
    ' if ($global:LASTEXITCODE) { exit $global:LASTEXITCODE } }',
].join('; ')

/**
 * Returns the command that runs a project's script. It stops at the first failing statement, and exits with
 * the same code.
 */
export function scriptCommand(script: string, windowsShell?: WindowsShell): ScriptCommand {
  const text = script.replaceAll('\r\n', '\n')
  if (!windowsShell) return { file: 'bash', args: ['-c', `${USER_FUNCTIONS}\nset -e\n${text}`] }
  const { kind, path } = windowsShell
  if (kind !== 'cmd')
    return { file: path, args: ['-NoLogo', '-Command', EACH_STATEMENT], env: { QUORVANE_SCRIPT: text } }
  // `cmd` would run only the first line, so join the lines.
  const lines = text.split('\n').filter((line) => line.trim() && !/^\s*(?:::|@?rem\b)/i.test(line))
  const joined = lines.map((line) => line.trim()).join(' && ')
  return { file: path, args: ['/d', '/s', '/c', `"${joined}"`], isVerbatim: true }
}
