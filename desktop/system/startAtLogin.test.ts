/*
 * Checks what is registered with each system to start the program at login. For Linux and macOS,
 * the tests inspect the file that `loginFile` returns, without writing it. For Windows, they check
 * the registry command and then drive `followLoginSettings` with real host signals and a runner
 * that only records, so no registry is touched.
 */
import { spawnSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { createHostSignals } from '../../host/hostSignals.ts'
import { parseSharedSettings } from '../../renderer/contracts/settings/parseSharedSettings.ts'
import { followLoginSettings, loginFile, runKeyCommand } from './startAtLogin.ts'
import type { Command } from './systemCommands.ts'

/**
 * Contains characters that a shell would expand or split at, and a percent sign, which is special
 * in a desktop entry.
 */
const HOSTILE = '/my $(id) `id` "files" \\ 100%f/start.mjs'
const variables = { PATH: '/usr/bin:/opt/node 24/bin', CHROMIUM_PATH: '/opt/my browser' }
const login = { home: '/home/grace', variables, command: ['/usr/bin/node', HOSTILE] }

it('writes an autostart file for Linux that passes on each argument unchanged', () => {
  const { path, content } = loginFile('linux', login)
  expect(path).toBe('/home/grace/.config/autostart/quorvane.desktop')
  expect(loginFile('linux', { ...login, configHome: '/conf' }).path).toBe('/conf/autostart/quorvane.desktop')
  // Read the command as a Linux desktop does: first undo the escapes of backslashes, then those of percent
  // signs. The rest is quoted as in a shell.
  const value = /^Exec=(.*)$/m.exec(content)![1]!
  // For example, `$` is stored as `\\$`. This step turns it into `\$`, which the shell reads as a
  // plain `$` within double quotes.
  const line = value.replaceAll('\\\\', '\\').replaceAll('%%', '%')
  // Prints one argument per line, so an argument that was split or expanded would change the list.
  const { stdout } = spawnSync('sh', ['-c', `printf '%s\\n' ${line}`], { encoding: 'utf8' })
  expect(stdout.split('\n').slice(0, -1)).toEqual([
    'env',
    `PATH=${variables.PATH}`,
    `CHROMIUM_PATH=${variables.CHROMIUM_PATH}`,
    ...login.command,
  ])
})

it('writes a launch agent for macOS', () => {
  const { path, content } = loginFile('darwin', { ...login, command: ['/usr/bin/node', '/a <b> & c'] })
  expect(path).toBe('/home/grace/Library/LaunchAgents/quorvane.plist')
  // The ampersand must be escaped before the angle brackets, or `<` would end up as `&amp;lt;`.
  expect(content).toContain('<string>/a &lt;b&gt; &amp; c</string>')
  expect(content).toContain('<key>CHROMIUM_PATH</key><string>/opt/my browser</string>')
})

it('adds and removes the autostart entry of Windows when the setting changes', () => {
  const command = (more: readonly string[]) => ['C:\\Program Files\\node.exe', 'C:\\q\\start.mjs', ...more]
  const settings = { launchAtStartup: true, startMinimized: true }
  // Only parts with whitespace are quoted, so the script's path stays bare.
  expect(runKeyCommand(settings, command).args.at(-1)).toBe(
    String.raw`conhost.exe --headless "C:\Program Files\node.exe" C:\q\start.mjs --minimized`,
  )
  const [signals, ran] = [createHostSignals(), [] as string[]]
  let stored = parseSharedSettings({})
  // Records only the verb of the `reg` command. The push happens synchronously, so the test
  // needn't wait.
  const runner = { start: async ({ args }: Command) => void ran.push(args[0]!) }
  const stop = followLoginSettings({ signals, settings: { read: () => stored } }, runner, 'win32')
  const change = (launchAtStartup: boolean) => {
    stored = { ...stored, launchAtStartup }
    signals.notifyWindows({ name: 'onSharedSettingsChanged', value: stored })
  }
  change(true)
  change(false)
  stop()
  change(true)
  // The `add` comes from the update that `followLoginSettings` makes at once, with the default
  // settings. `change(true)` then yields the same command, which is skipped, and the last change
  // comes after `stop`.
  expect(ran).toEqual(['add', 'delete'])
})
