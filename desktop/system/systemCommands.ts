import { posix, win32 } from 'node:path'

/**
 * A program with its arguments. Text from users or agents is only passed as an argument or a variable, never
 * as part of a script.
 */
export type Command = {
  program: string
  args: string[]
  env?: Record<string, string>
  /**
   * Whether the program exits at once, with an error code if nothing is installed to open the file or
   * address.
   */
  tellsFailure?: boolean
}

export type SystemCommands = {
  openAddress(address: string): Command
  openFolder(path: string): Command
  /** Opens a file with the program that the user has chosen for its type. */
  openFile(path: string): Command
  reveal(path: string): Command
  /**
   * Returns alternative commands that let the user choose a folder. The first installed one is used. It
   * prints the folder, or nothing if the user cancels.
   */
  pickFolder(start: string): Command[]
  microphoneSettings?: Command
  /**
   * Returns a command that keeps the computer or its display awake while it runs. It ends when its input
   * closes, so it never outlives Quorvane.
   */
  keepAwake(what: 'system' | 'display'): Command
}

const command = (program: string, ...args: string[]): Command => ({ program, args })
const opener =
  (program: string) =>
  (...args: string[]): Command => ({ program, args, tellsFailure: true })
const powershell = (script: string) => command('powershell', '-NoProfile', '-STA', '-Command', script)

const xdgOpen = opener('xdg-open')
const linux: SystemCommands = {
  openAddress: (address) => xdgOpen(address),
  openFolder: (path) => xdgOpen(path),
  openFile: (path) => xdgOpen(path),
  // File managers have no common way to select an entry, and opening the entry itself might run it, so open
  // its folder.
  reveal: (path) => xdgOpen(posix.dirname(path)),
  pickFolder: (start) => [
    command('zenity', '--file-selection', '--directory', `--filename=${posix.join(start, '/')}`),
    command('kdialog', '--getexistingdirectory', start),
  ],
  keepAwake: (what) =>
    command(
      'systemd-inhibit',
      `--what=${what === 'display' ? 'sleep:idle' : 'sleep'}`,
      '--who=Quorvane',
      '--why=Set in the settings of Quorvane',
      'cat',
    ),
}

const macOpen = opener('open')
const mac: SystemCommands = {
  openAddress: (address) => macOpen(address),
  // Name the Finder, because plain `open` would start a folder that is an application.
  openFolder: (path) => macOpen('-a', 'Finder', path),
  openFile: (path) => macOpen(path),
  reveal: (path) => macOpen('-R', path),
  pickFolder: (start) => [
    command(
      'osascript',
      '-e',
      'on run argv\nPOSIX path of (choose folder default location (POSIX file (item 1 of argv)))\nend run',
      start,
    ),
  ],
  microphoneSettings: command(
    'open',
    'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
  ),
  keepAwake: (what) => command('caffeinate', what === 'display' ? '-di' : '-i', 'cat'),
}

const WINDOWS_FOLDER_DIALOG = [
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
  'Add-Type -AssemblyName System.Windows.Forms',
  '$dialog = New-Object System.Windows.Forms.FolderBrowserDialog',
  '$dialog.SelectedPath = $env:QUORVANE_START_FOLDER',
  "if ($dialog.ShowDialog() -eq 'OK') { $dialog.SelectedPath }",
].join('; ')

const WINDOWS_KEEP_AWAKE = [
  `$system = Add-Type -PassThru -Name Power -Namespace Quorvane -MemberDefinition '[DllImport("kernel32")] public static extern uint SetThreadExecutionState(uint state);'`,
  '$system::SetThreadExecutionState([uint32]$env:QUORVANE_EXECUTION_STATE)',
  '[Console]::In.ReadToEnd()',
].join('; ')

const openOnWindows = (what: string) => command('rundll32', 'url.dll,FileProtocolHandler', what)

const windows: SystemCommands = {
  openAddress: openOnWindows,
  openFolder: (path) => openOnWindows(win32.join(path, '\\')),
  openFile: openOnWindows,
  // Explorer splits its arguments at commas, and would open the part after one. So if the path contains a
  // comma, only open its folder.
  reveal: (path) =>
    path.includes(',') ? windows.openFolder(win32.dirname(path)) : command('explorer', '/select,', path),
  pickFolder: (start) => [{ ...powershell(WINDOWS_FOLDER_DIALOG), env: { QUORVANE_START_FOLDER: start } }],
  microphoneSettings: command('explorer', 'ms-settings:privacy-microphone'),
  keepAwake: (what) => ({
    ...powershell(WINDOWS_KEEP_AWAKE),
    env: { QUORVANE_EXECUTION_STATE: String(what === 'display' ? 0x80000003 : 0x80000001) },
  }),
}

/**
 * Returns the commands for this system. Only pass absolute paths and validated addresses to them, because a
 * program could take other texts for an option.
 */
export function systemCommands(platform: NodeJS.Platform): SystemCommands {
  return platform === 'darwin' ? mac : platform === 'win32' ? windows : linux
}
