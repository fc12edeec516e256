import { delimiter } from 'node:path'

/**
 * Variables that identify the terminal program in which the host was started. They are removed: programs
 * would use features that our terminals lack, and on macOS, all our shells would share one saved session.
 */
const OF_ANOTHER_TERMINAL =
  /^(TERM_PROGRAM(_VERSION)?|TERM_SESSION_ID|LC_TERMINAL(_VERSION)?|ITERM_SESSION_ID|KITTY_WINDOW_ID|WEZTERM_PANE|COLUMNS|LINES)$/

/**
 * Returns the environment for programs that run on the user's behalf. Leaves out:
 * - Settings and tool folders added by `npm start`, which would change how npm and Node behave in the user's
 *   projects.
 * - `GPG_TTY`, the terminal that started the host: signing a commit would ask for the passphrase there, and
 *   wait forever.
 * - Variables of tmux and screen: agents would open panes that nobody sees, and wrap escape sequences, such
 *   as those for the clipboard, for a tmux that isn't there.
 */
export function userEnvironment(path = process.env.PATH): Record<string, string> {
  const kept: Record<string, string> = {}
  for (const [name, value] of Object.entries(process.env)) {
    if (value === undefined || OF_ANOTHER_TERMINAL.test(name)) continue
    if (/^(npm_|INIT_CWD$|NODE_ENV$|GPG_TTY$|TMUX(_PANE)?$|STY$)/i.test(name)) continue
    kept[name] = name.toUpperCase() === 'PATH' ? withoutNpmFolders(path ?? value) : value
  }
  // Containers, services and apps started from the macOS Dock have no locale, so set one. Without it, shells
  // treat an accented letter as several characters, and Ruby programs fail to read one.
  if (process.platform !== 'win32' && !kept.LC_ALL && !kept.LC_CTYPE && !kept.LANG)
    kept.LANG = process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8'
  return kept
}

function withoutNpmFolders(path: string): string {
  if (!process.env.npm_lifecycle_event) return path
  const isFromNpm = (folder: string) => /[\\/](node_modules[\\/]\.bin|node-gyp-bin)$/.test(folder)
  return path
    .split(delimiter)
    .filter((folder) => !isFromNpm(folder))
    .join(delimiter)
}
