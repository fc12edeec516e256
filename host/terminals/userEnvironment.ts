import { delimiter } from 'node:path'

/**
 * By these a terminal program tells its shells what it is, and macOS which of them it is: programs would speak to it in ways that
 * ours don't know, and all our shells would share one saved session.
 */
const OF_ANOTHER_TERMINAL =
  /^(TERM_PROGRAM(_VERSION)?|TERM_SESSION_ID|LC_TERMINAL(_VERSION)?|ITERM_SESSION_ID|KITTY_WINDOW_ID|WEZTERM_PANE|COLUMNS|LINES)$/

/**
 * The environment of programs that run for the user. `npm start` adds its own settings and tool folders to that
 * of the host, which would make npm and node behave differently in the user's projects. `GPG_TTY` names the terminal that has
 * started the host: a signed commit would ask for its passphrase there, and wait for ever. A host that was started
 * within tmux or screen has its terminals elsewhere: agents would open panes there, which nobody sees, and wrap what they tell
 * the terminal, the clipboard's new text say, for a tmux that isn't there.
 */
export function userEnvironment(environment: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const kept: Record<string, string> = {}
  for (const [name, value] of Object.entries(environment)) {
    if (value === undefined || OF_ANOTHER_TERMINAL.test(name)) continue
    if (/^(npm_|INIT_CWD$|NODE_ENV$|GPG_TTY$|TMUX(_PANE)?$|STY$)/i.test(name)) continue
    kept[name] =
      name.toUpperCase() === 'PATH' && environment.npm_lifecycle_event ? withoutNpmFolders(value) : value
  }
  // Containers, services and what macOS starts from its Dock have none of these. A shell then takes each letter with an accent
  // for several, and Ruby's programs refuse to read one.
  if (process.platform !== 'win32' && !kept.LC_ALL && !kept.LC_CTYPE && !kept.LANG)
    kept.LANG = process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8'
  return kept
}

function withoutNpmFolders(path: string): string {
  const isFromNpm = (folder: string) => /[\\/](node_modules[\\/]\.bin|node-gyp-bin)$/.test(folder)
  return path
    .split(delimiter)
    .filter((folder) => !isFromNpm(folder))
    .join(delimiter)
}
