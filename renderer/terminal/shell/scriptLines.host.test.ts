/*
 * Types the command from `scriptLineWithMarker` into real shells and reads the exit code back from
 * their output with the matcher. Both sides use the token `t`, or the marker wouldn't be found.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { spawn } from '@lydell/node-pty'
import { afterAll, describe, expect, it, onTestFinished } from 'vitest'
import { scriptLineWithMarker, shellCompletionMarkerPrefix } from './scriptLines.ts'
import { ShellCompletionMarkerMatcher } from './ShellCompletionMarkerMatcher.ts'

const SHELLS = [
  ['bash', '--norc'],
  ['zsh', '-f'],
  ['fish', '--no-config'],
] as const
/**
 * For a missing program, `spawnSync` returns a null status instead of throwing, so shells that
 * aren't installed are left out.
 */
const installed = SHELLS.filter(([shell]) => spawnSync(shell, ['--version']).status === 0)

const home = mkdtempSync(join(tmpdir(), 'quorvane-home-'))
// Only an interactive bash gets past the first line and defines `greet`. With the alias active,
// `exit 7` would print "no 7" instead of ending the script.
writeFileSync(
  join(home, '.bashrc'),
  'case $- in *i*) ;; *) return ;; esac\necho Welcome\ngreet() { exit "$1"; }\nalias exit="echo no"\n',
)
afterAll(() => rmSync(home, { recursive: true, force: true }))

describe.each(installed)('a script typed into %s', (shell, flag) => {
  // In the case with quotes, `a` holds two backslashes, an exclamation mark and an x, so its
  // length gives exit code 4. A lost or added character would change that.
  it.each([
    ['continues after a comment', 'true # first\nexit 7', 7],
    ['can contain an if statement over several lines', 'if true; then\n\texit 8\nfi', 8],
    ['stops at the first failure', 'false\nexit 9', 1],
    ['keeps its quotes and backslashes', String.raw`a='\\!x'; exit ${'$'}{#a}`, 4],
    ['reports a syntax error', 'if true', 2],
    ["can call the user's own shell functions", 'greet 3', 3],
    ['reports success', '# nothing\r\ntrue', 0],
  ])('%s', async (_name, script, exitCode) => {
    const terminal = spawn(shell, [flag], {
      name: 'xterm-256color',
      cwd: tmpdir(),
      env: { PATH: process.env.PATH, HOME: home },
    })
    onTestFinished(() => terminal.kill('SIGKILL'))
    const matcher = new ShellCompletionMarkerMatcher(shellCompletionMarkerPrefix('t'))
    let told: number | null = null
    // Keeps the first exit code, including 0, because `??=` only replaces null. Once it is known,
    // no further chunks are pushed.
    terminal.onData((chunk) => (told ??= matcher.push(chunk)))
    await new Promise((resolve) => terminal.onData(resolve))
    terminal.write(`${scriptLineWithMarker(script, false, 't')}\r`)
    await expect.poll(() => told).toBe(exitCode)
  })
})
