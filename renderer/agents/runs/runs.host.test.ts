/*
 * Runs agent commands through a real bash and checks the helpers that read what they print. The
 * first test wraps a command and feeds bash's output to the marker matcher, so wrapper and matcher
 * must agree on the marker's format. The other tests call plain functions that find links, compare
 * versions and choose an update command.
 */
import { spawnSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { ShellCompletionMarkerMatcher } from '../../terminal/shell/ShellCompletionMarkerMatcher.ts'
import { formatCommandLine, resolveAgentUpdateCommand } from './resolveAgentUpdateCommand.ts'
import { loginMarkerPrefix, prefixCommandEnv, wrapCommandWithCompletionMarker } from './runCommandLines.ts'
import { isVersionNewer } from './versions.ts'
import { findSignInUrls } from './watchSignInUrls.ts'

it.skipIf(process.platform === 'win32').each([
  ['true', 0],
  ['no-such-installer', 127],
  ['exit 3', 3],
  ['if true; then', 2],
  [`( true && test "$KEY" = "it's" )`, 0],
])('reads the exit code of `%s` as %i', (command, exitCode) => {
  // `KEY` holds an apostrophe to test the quoting, and `1-bad` can't be a variable name in a
  // shell. The line must survive both, and also a command with a syntax error, which still has to
  // report 2.
  const line = wrapCommandWithCompletionMarker(
    prefixCommandEnv(command, { KEY: "it's", '1-bad': '' }, false),
    false,
    'n',
  )
  // Use a home folder without the developer's startup files, which can take a minute.
  const env = { ...process.env, HOME: import.meta.dirname }
  const { stdout } = spawnSync('bash', ['-c', line], { encoding: 'utf8', env })
  // Only the printed marker counts here. The exit status of bash itself isn't looked at.
  expect(new ShellCompletionMarkerMatcher(loginMarkerPrefix('n')).push(stdout)).toBe(exitCode)
})

it('finds a sign-in link that is split into two lines', () => {
  expect(findSignInUrls('Open https://a.example/login\n?code=1.')).toEqual(['https://a.example/login?code=1'])
})

it.each([
  ['local addresses', 'http://localhost:1455/done file:///etc/passwd'],
  ['an incomplete link', 'https://a.example/authorize?response_type=code&client_id=1'],
])("doesn't take %s for a sign-in link", (_name, text) => {
  expect(findSignInUrls(text)).toEqual([])
})

it.each([
  ['1.10', '1.9.9'],
  ['v1.3.0', '1.3.0-beta'],
  ['nightly', 'stable'],
])('considers version %s newer than %s', (a, b) => {
  // Numbers are compared piece by piece, so 1.10 wins because 10 > 9.
  expect(isVersionNewer(a, b)).toBe(true)
})

it.each([
  ['1.2.0', '1.2'],
  ['1.3.0-beta', '1.3.0'],
])("doesn't consider version %s newer than %s", (a, b) => {
  // A missing piece counts as 0, so 1.2 equals 1.2.0.
  expect(isVersionNewer(a, b)).toBe(false)
})

it.each([
  ['C:\\Users\\me\\AppData\\Roaming\\npm\\a.cmd', 'npm install -g a@latest'],
  ['C:\\Tools\\a.exe', 'a update'],
])('updates %s with `%s`', (executablePath, line) => {
  // The update is the same in both cases, so only the path of the executable decides between npm
  // and the agent's own command.
  const update = {
    npm: 'a',
    builtIn: { binary: 'a', args: ['update'] },
    preferPackageManagerOnWindows: ['npm-global' as const],
  }
  expect(formatCommandLine(resolveAgentUpdateCommand({ update, executablePath, envKind: 'windows' })!)).toBe(
    line,
  )
})
