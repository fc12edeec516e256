/*
 * Runs the generated POSIX install command in a real bash, with fake `curl` and `npm` scripts, and
 * checks its output and exit code. Each case lists the programs that exist, so leaving one out
 * simulates a missing tool. Windows is skipped.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { cursorInstallCommand } from './cursorPackages.ts'

/**
 * The loop leaves the last argument in `file`, which is the path after curl's `-o`. The script is
 * put in single quotes, so it can't contain any itself.
 */
const writesInstaller = (script: string) => `for file; do :; done; echo '${script}' > "$file"`

it.skipIf(process.platform === 'win32').each([
  [
    'succeeds if all programs succeed',
    { curl: writesInstaller('echo installed'), npm: 'echo added' },
    0,
    'installed\nadded\n',
  ],
  ['fails if curl is missing', { npm: 'echo added' }, 1, /^curl is required[^\n]*\n$/],
  ['fails if npm is missing', { curl: writesInstaller('true') }, 1, /^npm is required/],
  [
    'fails if the download is interrupted',
    { curl: `${writesInstaller('echo half')}; exit 18`, npm: 'echo added' },
    18,
    /^$/,
  ],
  ['fails if the installer fails', { curl: writesInstaller('exit 5'), npm: 'echo added' }, 5, /^$/],
])('the install command %s', (_case, programs, exitCode, output) => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-cursor-'))
  onTestFinished(() => rmSync(bin, { recursive: true }))
  // The temporary folder becomes the whole PATH, so the real tools that the command needs must be
  // linked into it.
  for (const name of ['bash', 'mktemp', 'rm'])
    symlinkSync(
      execFileSync('sh', ['-c', `command -v ${name}`], { encoding: 'utf8' }).trim(),
      join(bin, name),
    )
  for (const [name, script] of Object.entries(programs))
    writeFileSync(join(bin, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })

  // Without a runtime id, the command installs both forms.
  const command = cursorInstallCommand(undefined, { location: { kind: 'posix', path: bin } })
  const { status, stdout } = spawnSync('bash', ['-c', command], {
    encoding: 'utf8',
    env: { PATH: bin, HOME: bin },
  })
  expect(stdout).toMatch(output)
  expect(status).toBe(exitCode)
})
