import {
  bashMarkerTrap,
  inBash,
  powerShellWithMarker,
  quotePosixArgument,
} from '../../terminal/shell/scriptLines.ts'

export const loginMarkerPrefix = (nonce: string) => `\x1b]777;quorvane-login-complete=${nonce}:`

/**
 * Adds environment variables to a command. Exports them, so that they also apply to pipes and lists of
 * commands.
 */
export function prefixCommandEnv(
  command: string,
  env: Record<string, string> | undefined,
  isWindows: boolean,
): string {
  const assignments = Object.entries(env ?? {})
    .filter(([name]) => /^[a-z_]\w*$/i.test(name))
    .map(([name, value]) =>
      isWindows
        ? `$env:${name} = '${value.replaceAll("'", "''")}'`
        : `export ${name}=${quotePosixArgument(value)}`,
    )
  return [...assignments, command].join('; ')
}

/**
 * Makes the shell print a marker when the command ends. Uses a login shell, because installers add their
 * programs to the PATH in the user's profile.
 */
export function wrapCommandWithCompletionMarker(command: string, isWindows: boolean, nonce: string): string {
  const prefix = loginMarkerPrefix(nonce)
  return isWindows
    ? powerShellWithMarker([command], prefix)
    : inBash(`${bashMarkerTrap(prefix)}\n${command}`, '-lc')
}
