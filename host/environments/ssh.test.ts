/*
 * Checks how failures of ssh reach the user. The first tests pass sample error output straight to
 * explainSshFailure and compare the code and advice. The last one runs runSsh against a fake ssh
 * program in a temporary folder, to see that an abort ends the whole command.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { explainSshFailure, runSsh } from './ssh.ts'

it.each([
  {
    name: 'the machine requires a password',
    said: 'baker@oven: Permission denied (keyboard-interactive).',
    code: 'ssh_login_refused',
    advice: 'baker@oven requires a password or code',
  },
  {
    name: 'the jump host refuses the key',
    said: 'gate: Permission denied (publickey,password).\r\nkex_exchange_identification: Connection closed by remote host',
    code: 'ssh_login_refused',
    advice: 'gate refused the login',
  },
  {
    name: 'the key of the jump host is unknown',
    said: 'Host key verification failed.\r\nkex_exchange_identification: Connection closed by remote host',
    code: 'ssh_host_key_refused',
    advice: 'Run "ssh oven" in a terminal',
  },
  {
    name: 'a banner says "Permission denied"',
    said: 'Permission denied to strangers.\nssh: connect to host oven port 22: No route to host',
    code: 'ssh_failed',
    advice: 'No route to host',
  },
])('explains an SSH failure: $name', ({ said, code, advice }) => {
  // The advice may name another machine than the target, because a refusal is blamed on the name
  // in front of "Permission denied". The banner isn't taken for one, as it lacks the methods in
  // parentheses.
  const failure = explainSshFailure({ target: 'oven', knownHosts: '' }, said)
  expect(failure).toMatchObject({ code, message: expect.stringContaining(advice) })
})

it.skipIf(process.platform === 'win32')(
  'ends an SSH command on time, even if a proxy program hangs',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'quorvane-ssh-'))
    const program = join(folder, 'ssh')
    // Imitates an `ssh` whose ProxyCommand outlives it.
    writeFileSync(program, '#!/bin/sh\nsleep 60 &\nwait\n')
    chmodSync(program, 0o755)
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
    const signal = AbortSignal.timeout(300)
    // The sleeping child inherits the output streams, and runSsh waits until they close. So the
    // abort has to reach the whole process group, or this would take a minute.
    await expect(runSsh({ target: 'oven', knownHosts: '' }, 'true', { signal })).rejects.toThrow('oven')
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  },
)
