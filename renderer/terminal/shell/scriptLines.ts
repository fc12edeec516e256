import { USER_FUNCTIONS } from '../../contracts/wire/userFunctions.ts'

/* What is typed into the user's shell. Outside Windows that may be bash, zsh or fish, so scripts run in a bash of their own. */

export const shellCompletionMarkerPrefix = (token: string) => `\x1b]777;quorvane-shell-complete=${token}:`

export function newShellCompletionToken(prefix = 'qv'): string {
  return `${prefix}_${Date.now().toString(36)}_${Math.random().toString(36).slice(2)}`
}

/** Without blank lines and comments: none for a script that does nothing. */
export function scriptCommands(script: string): string[] {
  const lines = script.split(/\r?\n/).map((line) => line.trim())
  return lines.filter((line) => line !== '' && !line.startsWith('#'))
}

/** One word. Backslashes stand outside the quotes, since fish reads them inside as escapes. */
export function quotePosixArgument(text: string): string {
  return `'${text.replace(/['\\]/g, "'\\$&'")}'`
}

/**
 * Clears the screen of what was typed, and prints the marker when the script is over. The shell then ends, unless the
 * script failed.
 */
export function scriptLineWithMarker(script: string, isWindows: boolean, token: string): string {
  const prefix = shellCompletionMarkerPrefix(token)
  if (isWindows)
    return `Clear-Host; ${powerShellWithMarker(scriptCommands(script), prefix)}; if ($quorvaneSetupSucceeded) { exit }`
  const clearScreen = String.raw`printf '\033[H\033[2J\033[3J'`
  return `${inBash(`${clearScreen}\n${bashMarkerTrap(prefix)}\n${USER_FUNCTIONS}\nset -e\n${script}`)} && exit`
}

/** The shell ends whatever happens, with the script's exit code. */
export function scriptLineThatExits(script: string, isWindows: boolean): string {
  if (isWindows) return `${chainPowerShell(scriptCommands(script), 'exit 0')}; exit 1`
  return `${inBash(`${USER_FUNCTIONS}\nset -e\n${script}`)}; exit`
}

export function inBash(script: string, flags = '-c'): string {
  const text = script.replaceAll('\r\n', '\n').trimEnd()
  if (!/[\0-\t\v-\x1f\x7f]/.test(text)) return `command bash ${flags} ${quotePosixArgument(text)}`
  // Typed as they are, a tab would complete a word and its kin would edit the line.
  const escaped = text.replace(
    /[\0-\x1f\x7f\\]/g,
    (each) => `\\x${each.charCodeAt(0).toString(16).padStart(2, '0')}`,
  )
  return `command bash ${flags} 'eval "$(printf %b "$0")"' ${quotePosixArgument(escaped)}`
}

/** On a line of its own before the script, it also tells of a script that has a syntax error or calls `exit`. */
export function bashMarkerTrap(markerPrefix: string): string {
  return `trap 'printf "\\033${markerPrefix.slice(1)}%s\\007" "$?"' EXIT`
}

/** A failed cmdlet leaves no exit code, so success is kept in a flag of its own. */
export function powerShellWithMarker(commands: readonly string[], markerPrefix: string): string {
  const exitCode =
    'if ($quorvaneSetupSucceeded) { 0 } elseif ($null -ne $LASTEXITCODE -and $LASTEXITCODE -ne 0) { $LASTEXITCODE } else { 1 }'
  const marker = `Write-Host "$([char]27)${markerPrefix.slice(1)}$quorvaneSetupExitCode$([char]7)" -NoNewline`
  return [
    '$quorvaneSetupSucceeded = $false',
    '$global:LASTEXITCODE = 0',
    `try { ${chainPowerShell(commands, '$quorvaneSetupSucceeded = $true')} } catch { $_ | Out-String | Write-Host -NoNewline } finally { $quorvaneSetupExitCode = ${exitCode}; ${marker} }`,
  ].join('; ')
}

function chainPowerShell(commands: readonly string[], last: string): string {
  return commands.reduceRight((rest, command) => `${command}; if ($?) { ${rest} }`, last)
}
