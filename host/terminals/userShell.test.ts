/*
 * Starts real shells in a temporary home folder and checks the raw bytes they print, including
 * escape sequences. Each test sets the environment first and then calls `open`, because
 * `userShell` reads the environment at that moment. Terminals are collected in `opened`, so that
 * they are closed before their home folder is removed.
 */
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { writeShellIntegration } from './shellIntegration.ts'
import { Terminal } from './terminal.ts'
import { userShell } from './userShell.ts'
import { clearFolder } from '../testing/clearFolder.ts'

const home = mkdtempSync(join(tmpdir(), 'quorvane-shell-'))
const integration = writeShellIntegration(join(home, 'start files'))
const opened: Terminal[] = []
afterAll(() => {
  for (const terminal of opened) terminal.close()
  vi.unstubAllEnvs()
  clearFolder(home)
})

function open() {
  const terminal = new Terminal(
    {
      ...userShell(integration, { windowsShellPath: 'auto', windowsShellArguments: '' }),
      cwd: home,
      size: { cols: 80, rows: 24 },
    },
    { output: () => undefined, exit: () => undefined },
  )
  opened.push(terminal)
  return terminal
}

// With `PROMPT_COMMAND`, bash sets `PS1` again before each prompt, so a mark that was added to
// `PS1` only once would be lost.
it.each([
  ['bash', '.bashrc', `PS1='mine> '`],
  ['bash', '.bashrc', `PROMPT_COMMAND='PS1="mine> ";'`],
  ['bash', '.bashrc', `PROMPT_COMMAND=('PS1="mine> "')`],
  ['zsh', '.zshrc', `PS1='mine> '`],
])(
  'reports the folder and the end of the prompt in %s, and keeps the settings in %s: %s',
  async (shell, startFile, setting) => {
    const file = ['/bin', '/usr/bin', '/usr/local/bin'].map((folder) => join(folder, shell)).find(existsSync)
    // On a machine without this shell, the case ends here and checks nothing.
    if (!file) return
    writeFileSync(join(home, startFile), setting)
    vi.stubEnv('SHELL', file)
    vi.stubEnv('HOME', home)
    const terminal = open()
    // The sequence `133;B` marks the end of the prompt, so it has to follow the user's own prompt
    // text directly.
    await expect.poll(() => terminal.output.read(0)).toContain('mine> \x1b]133;B\x07')
    expect(terminal.output.read(0)).toContain(`\x1b]7;file://${home}\x07`)
  },
)

it('deletes whole characters in a shell even if the system sets no language', async () => {
  // `undefined` removes the variables, so `userEnvironment` has to choose a `LANG` itself.
  for (const name of ['LANG', 'LC_ALL', 'LC_CTYPE']) vi.stubEnv(name, undefined)
  vi.stubEnv('SHELL', '/bin/bash')
  vi.stubEnv('HOME', home)
  const terminal = open()
  await expect.poll(() => terminal.output.read(0)).toContain('133;B')
  // `\x7f` is the backspace key. In UTF-8, `ü` has two bytes, and a shell without a suitable
  // locale would delete only one of them.
  terminal.write('echo "<ü\x7f>"\r')
  // In the echo of the typed line, a quote precedes `<`, so this matches only the printed result.
  await expect.poll(() => terminal.output.read(0)).toContain('\r<>')
})
