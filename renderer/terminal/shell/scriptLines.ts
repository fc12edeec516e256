import { USER_FUNCTIONS } from '../../contracts/wire/userFunctions.ts'

/*
 * Builds the commands that are typed into the user's shell. On macOS and Linux, that may be bash, zsh or
 * fish, so scripts run in a separate bash.
 */

export const shellCompletionMarkerPrefix = (token: string) => `\x1b]777;quorvane-shell-complete=${token}:`

export function newShellCompletionToken(prefix = 'qv'): string {
  return `${prefix}_${Date.now().toString(36)}_${Math.random().toString(36).slice(2)}`
}

/**
 * Returns the lines of a script without blank ones and comments. The result is empty if the script does
 * nothing.
 */
export function scriptCommands(script: string): string[] {
  const lines = script.split(/\r?\n/).map((line) => line.trim())
  return lines.filter((line) => line !== '' && !line.startsWith('#'))
}

/**
 * Quotes a text as a single argument. Backslashes must be outside the quotes, because fish treats them as
 * escapes inside.
 */
export function quotePosixArgument(text: string): string {
  return `'${text.replace(/['\\]/g, "'\\$&'")}'`
}

/**
 * Returns the command for a script. It clears the typed text from the screen, and prints a marker with the
 * exit code when the script has ended. The shell exits afterwards, unless the script failed.
 */
export function scriptLineWithMarker(script: string, isWindows: boolean, token: string): string {
  const prefix = shellCompletionMarkerPrefix(token)
  if (isWindows)
    return `Clear-Host; ${powerShellWithMarker(scriptCommands(script), prefix)}; if ($quorvaneSetupSucceeded) { exit }`
  const clearScreen = String.raw`printf '\033[H\033[2J\033[3J'`
  return `${inBash(`${clearScreen}\n${bashMarkerTrap(prefix)}\n${USER_FUNCTIONS}\nset -e\n${script}`)} && exit`
}

/**
 * Returns a command for a script after which the shell always exits, with the script's exit code. On Windows,
 * that is 1 if a command fails.
 */
export function scriptLineThatExits(script: string, isWindows: boolean): string {
  if (isWindows) return `${chainPowerShell(scriptCommands(script), 'exit 0')}; exit 1`
  return `${inBash(`${USER_FUNCTIONS}\nset -e\n${script}`)}; exit`
}

export function inBash(script: string, flags = '-c'): string {
  const text = script.replaceAll('\r\n', '\n').trimEnd()
  if (!/[\0-\t\v-\x1f\x7f]/.test(text)) return `command bash ${flags} ${quotePosixArgument(text)}`
  // Escape control characters. If they were typed directly, a tab would complete a word, and others would
  // edit the line.
  const escaped = text.replace(
    /[\0-\x1f\x7f\\]/g,
    (each) => `\\x${each.charCodeAt(0).toString(16).padStart(2, '0')}`,
  )
  return `command bash ${flags} 'eval "$(printf %b "$0")"' ${quotePosixArgument(escaped)}`
}

/**
 * Returns a command that prints a marker with the exit code when bash exits. Because it is on its own line
 * before the script, it also works if the script has a syntax error or calls `exit`.
 */
export function bashMarkerTrap(markerPrefix: string): string {
  return `trap 'printf "\\033${markerPrefix.slice(1)}%s\\007" "$?"' EXIT`
}

/**
 * Returns PowerShell commands that print a marker with the exit code at the end. A failed cmdlet sets no exit
 * code, so the success is stored in a separate variable.
 */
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
