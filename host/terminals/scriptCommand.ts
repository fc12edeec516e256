import { USER_FUNCTIONS } from '../../renderer/contracts/wire/userFunctions.ts'
import type { WindowsShell } from './windowsShells.ts'

type ScriptCommand = { file: string; args: string[]; env?: Record<string, string>; isVerbatim?: boolean }

/**
 * PowerShell goes on after a program that failed, and older ones can't be told otherwise, so each statement is run by
 * itself. The script travels beside the command, where no quotes can end it.
 */
const EACH_STATEMENT = [
  "$ErrorActionPreference = 'Stop'",
  'foreach ($statement in [ScriptBlock]::Create($env:QUORVANE_SCRIPT).Ast.EndBlock.Statements) {' +
    ' $global:LASTEXITCODE = 0;' +
    ' . ([ScriptBlock]::Create($statement.Extent.Text));' +
    ' if ($global:LASTEXITCODE) { exit $global:LASTEXITCODE } }',
].join('; ')

/** How to run a project's script so that it stops at the first failure and ends with it. */
export function scriptCommand(script: string, windowsShell?: WindowsShell): ScriptCommand {
  const text = script.replaceAll('\r\n', '\n')
  if (!windowsShell) return { file: 'bash', args: ['-c', `${USER_FUNCTIONS}\nset -e\n${text}`] }
  const { kind, path } = windowsShell
  if (kind !== 'cmd')
    return { file: path, args: ['-NoLogo', '-Command', EACH_STATEMENT], env: { QUORVANE_SCRIPT: text } }
  // It would run the first line and forget the others.
  const lines = text.split('\n').filter((line) => line.trim() && !/^\s*(?:::|@?rem\b)/i.test(line))
  const joined = lines.map((line) => line.trim()).join(' && ')
  return { file: path, args: ['/d', '/s', '/c', `"${joined}"`], isVerbatim: true }
}
