import {
  bashMarkerTrap,
  inBash,
  powerShellWithMarker,
  quotePosixArgument,
} from '../../terminal/shell/scriptLines.ts'

export const loginMarkerPrefix = (nonce: string) => `\x1b]777;quorvane-login-complete=${nonce}:`

/** Exported, the variables also reach commands that are more than one simple word list. */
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

/** A login shell, since installers put their programs on the PATH of the user's profile. */
export function wrapCommandWithCompletionMarker(command: string, isWindows: boolean, nonce: string): string {
  const prefix = loginMarkerPrefix(nonce)
  return isWindows
    ? powerShellWithMarker([command], prefix)
    : inBash(`${bashMarkerTrap(prefix)}\n${command}`, '-lc')
}
