/*
 * Checks the commands that `scriptCommand` builds for two Windows shells, without running them.
 */
import { expect, it } from 'vitest'
import { scriptCommand } from './scriptCommand.ts'

/**
 * The comment and the empty line must vanish, as ` && ` joins what remains.
 */
const script = 'npm ci\r\nrem the client, too\r\n\r\nnpm run build\r\n'

it('runs the lines of a script in the Windows command prompt until one fails', () => {
  expect(scriptCommand(script, { kind: 'cmd', path: 'C:\\cmd.exe' })).toEqual({
    file: 'C:\\cmd.exe',
    args: ['/d', '/s', '/c', '"npm ci && npm run build"'],
    isVerbatim: true,
  })
})

it('passes a script to PowerShell unchanged, whatever quotes it contains', () => {
  const text = `Write-Output "it's ’fine’"`
  const { args, env } = scriptCommand(text, { kind: 'pwsh', path: 'C:\\pwsh.exe' })
  expect(env).toEqual({ QUORVANE_SCRIPT: text })
  // The text may travel only in the environment variable, where its quotes can't end the command
  // early.
  expect(args.join(' ')).not.toContain('fine')
})
