import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, posix } from 'node:path'
import type { HostContext } from '../../host/hostContext.ts'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { CommandRunner } from './runCommand.ts'
import type { Command } from './systemCommands.ts'

/**
 * The command-line options that turn the start at login on and off. Windows needs none, because Quorvane's
 * settings have a switch for it there.
 */
export const LOGIN_SWITCHES: readonly string[] =
  process.platform === 'win32' ? [] : ['autostart', 'no-autostart']

type Login = {
  home: string
  configHome?: string | undefined
  /**
   * Environment variables for Quorvane. The desktop starts programs without the variables from the shell's
   * startup files, but Quorvane needs them to find agents and the browser.
   */
  variables: Record<string, string>
  command: readonly string[]
}

/** Returns a file that makes the system start Quorvane when the user logs in. */
export function loginFile(platform: NodeJS.Platform, login: Login): { path: string; content: string } {
  const { home, configHome, command } = login
  const variables = Object.entries(login.variables)
  if (platform === 'darwin') {
    return {
      path: posix.join(home, 'Library/LaunchAgents/quorvane.plist'),
      content: `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
  <key>Label</key><string>quorvane</string>
  <key>RunAtLoad</key><true/>
  <key>EnvironmentVariables</key><dict>
${variables.map(([name, value]) => `    <key>${name}</key><string>${escapeXml(value)}</string>`).join('\n')}
  </dict>
  <key>ProgramArguments</key><array>
${command.map((part) => `    <string>${escapeXml(part)}</string>`).join('\n')}
  </array>
</dict></plist>
`,
    }
  }
  const exec = ['env', ...variables.map(([name, value]) => `${name}=${value}`), ...command]
    .map(quoteForDesktopEntry)
    .join(' ')
  return {
    path: posix.join(configHome || posix.join(home, '.config'), 'autostart/quorvane.desktop'),
    content: `[Desktop Entry]\nType=Application\nName=Quorvane\nExec=${exec}\nTerminal=false\n`,
  }
}

const escapeXml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** Quotes an argument of a command, and then escapes it as a value of a desktop entry. */
const quoteForDesktopEntry = (part: string) =>
  `"${part.replaceAll(/["`$\\]/g, '\\$&')}"`.replaceAll('\\', '\\\\').replaceAll('%', '%%')

/**
 * The environment variables that set the language. On macOS, programs that start at login don't get them, and
 * shells then break letters with accents, so store their values. Don't store them on other systems, where an
 * old value would override a language that the user has chosen since.
 */
const LANGUAGE = process.platform === 'darwin' ? ['LANG', 'LC_ALL', 'LC_CTYPE'] : []
const KEPT = ['PATH', 'CHROMIUM_PATH', ...LANGUAGE]

/**
 * Returns the command that started this process, without options that only apply to one start, such as
 * `--quick`.
 */
function ownCommand(more: readonly string[]): string[] {
  const once = new Set(['--autostart', '--no-autostart', '--minimized', '--quick'])
  const args = process.argv.slice(2).filter((arg) => !once.has(arg))
  return [process.execPath, process.argv[1]!, ...args, ...more]
}

/** Turns the start at login on or off, on systems where Quorvane's settings have no switch for that. */
export function startAtLogin(isWanted: boolean): void {
  const { path, content } = loginFile(process.platform, {
    home: homedir(),
    configHome: process.env.XDG_CONFIG_HOME,
    variables: Object.fromEntries(
      KEPT.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])),
    ),
    command: ownCommand(['--minimized']),
  })
  if (isWanted) {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
    console.log('Quorvane starts whenever you sign in to your desktop. End that with --no-autostart.')
  } else {
    rmSync(path, { force: true })
    console.log('Quorvane no longer starts when you sign in.')
  }
}

const RUN_KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Run`

type LoginSettings = Pick<SharedSettings, 'launchAtStartup' | 'startMinimized'>

export function runKeyCommand(
  { launchAtStartup, startMinimized }: LoginSettings,
  commandWith: (more: readonly string[]) => readonly string[],
): Command {
  const value = ['/v', 'Quorvane', '/f']
  if (!launchAtStartup) return { program: 'reg', args: ['delete', RUN_KEY, ...value] }
  // Start the command through `conhost.exe`. Otherwise, an empty terminal would open as well.
  const line = ['conhost.exe', '--headless', ...commandWith(startMinimized ? ['--minimized'] : [])]
  // Double a backslash at the end, because it would escape the closing quote.
  const quoted = line.map((part) => (/\s/.test(part) ? `"${part.replace(/\\$/, '\\\\')}"` : part))
  return { program: 'reg', args: ['add', RUN_KEY, ...value, '/t', 'REG_SZ', '/d', quoted.join(' ')] }
}

type Watched = Pick<HostContext, 'signals'> & { settings: { read(): LoginSettings } }

/**
 * Makes Windows start Quorvane at login if the user's settings say so. Returns a function that stops
 * following the settings.
 */
export function followLoginSettings(
  { settings, signals }: Watched,
  runner: Pick<CommandRunner, 'start'>,
  platform = process.platform,
): () => void {
  if (platform !== 'win32') return () => undefined
  let known = ''
  const update = () => {
    const command = runKeyCommand(settings.read(), ownCommand)
    if (command.args.join('\n') === known) return
    known = command.args.join('\n')
    ignoreFailure(runner.start(command))
  }
  update()
  return signals.onWindowNotice(update)
}
