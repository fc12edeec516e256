/*
 * Checks the commands that open, reveal and pick files on Linux, macOS and Windows, and the system
 * object that runs them. The command tables are compared as plain data, without launching
 * anything. Where exit codes, output or environment variables matter, the real runner starts Node
 * in place of a desktop program. The last test feeds events and signals to the keep-awake logic
 * and records its holds in an array.
 */
import { tmpdir } from 'node:os'
import { describe, expect, it } from 'vitest'
import { createEventHub } from '../../host/events/eventHub.ts'
import { createHostSignals } from '../../host/hostSignals.ts'
import { parseSharedSettings } from '../../renderer/contracts/settings/parseSharedSettings.ts'
import { createSystem } from './createSystem.ts'
import { keepAwake } from './keepAwake.ts'
import { commandRunner, type CommandRunner } from './runCommand.ts'
import { systemCommands, type Command } from './systemCommands.ts'

const HOSTILE = `"; rm -rf ~ & calc $(id) '\n`

/**
 * The order of the spreads matters: the recording `start` replaces the real one, and `runner` can
 * replace both. A test that passes its own `start` therefore leaves `started` empty.
 */
function systemWith(runner: Partial<CommandRunner>, platform: NodeJS.Platform = 'linux') {
  const started: string[][] = []
  const start = async ({ program, args }: Command) => void started.push([program, ...args])
  return { started, ...createSystem({ ...commandRunner, start, ...runner }, platform) }
}

describe.each([
  ['linux', '/work/'],
  ['darwin', '/work/'],
  ['win32', 'C:\\work\\'],
] as const)('on %s', (platform, folder) => {
  it('passes a hostile file name as data, never as part of a script', () => {
    const { openFile, openFolder, reveal, pickFolder } = systemCommands(platform)
    const path = folder + HOSTILE
    // The path must stay exactly as it is: with an added backslash, Windows would open it as a folder.
    expect(openFile(path).args.at(-1)).toBe(path)
    // `reveal` gets an extra `/file` because Linux opens the parent folder: `dirname` strips that
    // segment again, so the full hostile name still reaches the command.
    for (const { program, args, env = {} } of [
      openFile(path),
      openFolder(path),
      reveal(`${path}/file`),
      ...pickFolder(path),
    ]) {
      expect(program).not.toMatch(/^(?:sh|bash|cmd)$/)
      // Collects the arguments that directly follow `-e` or `-Command`, which are the inline
      // scripts for osascript and PowerShell.
      const scripts = args.filter((_, index) => ['-e', '-Command'].includes(args[index - 1] ?? ''))
      expect(scripts.join()).not.toContain('calc')
      // Variables count too, since the Windows folder dialog receives its start folder through one
      // instead of an argument.
      expect([...args, ...Object.values(env)].filter((text) => text.includes(path))).toHaveLength(1)
    }
  })

  it.each(['file:///etc/passwd', 'javascript:alert(1)', 'ms-msdt:/id', '--help', '\\\\server\\run.exe'])(
    'does not open %s',
    async (address) => {
      const { openExternal, started } = systemWith({}, platform)
      await expect(openExternal(address)).rejects.toThrow('Only web and mail addresses')
      expect(started).toEqual([])
    },
  )
})

it.each(['linux', 'darwin'] as const)(
  'only on macOS, detects that the system has passed a link back to our browser (tested for %s)',
  async (platform) => {
    const { openExternal, isReturned } = systemWith({}, platform)
    await openExternal('https://example.com')
    // The address was opened without the final slash and is looked up with it, so the match must
    // not depend on that spelling.
    expect(isReturned('https://example.com/')).toBe(platform === 'darwin')
    expect(isReturned('https://example.com/else')).toBe(false)
  },
)

// In the last row the comma rules out `/select,`, so `C:\work\a,calc.exe` is cut to `C:\work` and
// gets its backslash back before it is opened as a folder.
it.each([
  ['linux', '/work/run.sh', ['xdg-open', '/work']],
  ['darwin', '/work/Run.app', ['open', '-R', '/work/Run.app']],
  ['win32', 'C:\\work\\run.exe', ['explorer', '/select,', 'C:\\work\\run.exe']],
  ['win32', 'C:\\work\\a,calc.exe', ['rundll32', 'url.dll,FileProtocolHandler', 'C:\\work\\']],
] as const)('on %s, reveals %s without running it', (platform, path, expected) => {
  const { program, args } = systemCommands(platform).reveal(path)
  expect([program, ...args]).toEqual(expected)
})

// The second column maps installed programs to what they print. Just the final line break may be
// cut from `a b \n`, because the space before it belongs to the name, while a trailing slash is
// dropped.
it.each<[string, Record<string, string>, unknown]>([
  ['uses zenity if it is installed', { zenity: `${tmpdir()}/a b \n`, kdialog: 'other' }, `${tmpdir()}/a b `],
  ['uses kdialog if zenity is missing', { kdialog: `${tmpdir()}/\n` }, tmpdir()],
  ['opens no second dialog after the user has cancelled the first', { zenity: '', kdialog: 'other' }, null],
  [
    'says what to install if zenity and kdialog are missing',
    {},
    expect.stringContaining('Install zenity or kdialog'),
  ],
])('the folder picker %s', async (_name, installed, expected) => {
  const { pickFolder } = systemWith({
    // A program without an entry is swapped for a name that doesn't exist, so the real runner
    // fails as it would if the program weren't installed.
    ask: ({ program }) =>
      commandRunner.ask(
        program in installed
          ? {
              program: process.execPath,
              args: ['-e', 'process.stdout.write(process.argv[1])', installed[program]!],
            }
          : { program: 'quorvane-missing-program', args: [] },
      ),
  })
  expect(await pickFolder().catch((error: Error) => error.message)).toEqual(expected)
})

it.each([
  ['succeeds if the program exits without an error', 'process.exitCode = 0', undefined],
  [
    'succeeds if the program keeps running',
    'setInterval(() => 0, 1000); setTimeout(process.exit, 5000)',
    undefined,
  ],
  [
    'fails if the program exits with an error',
    'process.exitCode = 3',
    'No program on this computer opens that.',
  ],
])('opening a file %s', async (_name, script, failure) => {
  // Ignores the command that `openFile` passes in and runs the row's script. The second script
  // ends itself after five seconds, so no process stays behind.
  const start = () =>
    commandRunner.start({ program: process.execPath, args: ['-e', script], tellsFailure: true })
  const { openFile } = systemWith({ start })
  expect(await openFile('/notes.pdf').catch((error: Error) => error.message)).toBe(failure)
})

it("starts programs with the user's environment variables, not with those of npm start", async () => {
  const args = ['--print', 'String(process.env.NODE_ENV)']
  // Without this precondition, the next check would also pass if the variable had never been set
  // here.
  expect(process.env.NODE_ENV).toBe('test')
  expect(await commandRunner.ask({ program: process.execPath, args })).toBe('undefined\n')
})

it('keeps the machine awake while any agent works, or always if the user has chosen that', () => {
  // Holds that are currently active, by their first argument. A release removes the newest entry,
  // which is enough while at most one hold exists.
  const held: string[] = []
  const system = systemWith({
    hold({ args }) {
      held.push(args[0]!)
      return () => void held.pop()
    },
  })
  let settings = parseSharedSettings({})
  const [events, signals] = [createEventHub(), createHostSignals()]
  const stop = keepAwake({ events, signals, settings: { read: () => settings } }, system)
  const report = (threadId: string, status: 'working' | 'idle') =>
    events.publish({ type: 'thread-state', threadId, status, attention: 'none', canResumeWithConfig: true })

  report('a', 'working')
  report('b', 'working')
  report('a', 'idle')
  // Two agents started and one stopped, yet there is a single hold: it belongs to the whole group,
  // not to a thread.
  expect(held).toEqual(['--what=sleep'])
  signals.threadRemoved('b')
  expect(held).toEqual([])
  settings = { ...settings, preventScreenLockWhen: ['always'] }
  signals.notifyWindows({ name: 'onSharedSettingsChanged', value: settings })
  expect(held).toEqual(['--what=sleep:idle'])
  stop()
  expect(held).toEqual([])
})
