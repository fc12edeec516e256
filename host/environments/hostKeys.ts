import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { HostError } from '../http/hostError.ts'
import { runSsh, type SshTarget } from './ssh.ts'

export type HostKey = { fingerprint: string; lines: string }

/**
 * Returns the machine's current host key. Uses `ssh`, because only that follows the user's aliases and jump
 * hosts. Doesn't try to log in.
 */
export async function probeHostKey(to: SshTarget): Promise<HostKey> {
  const knownHosts = join(tmpdir(), `quorvane-host-key-${randomUUID()}`)
  try {
    const question = { ...to, knownHosts, alsoKnown: '', acceptsNewKey: true }
    const failure = await runSsh(question, 'true', { withoutLogin: true }).then(
      () => undefined,
      (error: unknown) => error,
    )
    const lines = await readFile(knownHosts, 'utf8').catch(() => '')
    if (lines === '') throw failure ?? new HostError(502, 'ssh_failed', `${to.target} sent no host key.`)
    const { stdout } = await promisify(execFile)('ssh-keygen', ['-lf', knownHosts])
    const fingerprint = /SHA256:\S+/.exec(stdout)?.[0]
    if (!fingerprint) throw new HostError(502, 'ssh_failed', `The host key of ${to.target} can't be read.`)
    return { fingerprint, lines }
  } finally {
    await rm(knownHosts, { force: true })
  }
}

/** Trusts exactly this key from now on, and none that the machine had before. */
export async function trustHostKey(to: SshTarget, fingerprint: string): Promise<void> {
  const key = await probeHostKey(to)
  if (key.fingerprint !== fingerprint) {
    throw new HostError(
      409,
      'ssh_host_key_changed',
      `${to.target} has a different host key now. Check it again.`,
    )
  }
  await mkdir(dirname(to.knownHosts), { recursive: true, mode: 0o700 })
  const names = new Set(key.lines.split('\n').flatMap((line) => line.split(' ')[0] || []))
  const known = await readFile(to.knownHosts, 'utf8').catch(() => '')
  const others = known.split('\n').filter((line) => line !== '' && !names.has(line.split(' ')[0]!))
  // Write to a temporary file first: half a file would lose the keys of other machines, which would then
  // count as new.
  const draft = `${to.knownHosts}.${randomUUID()}`
  await writeFile(draft, [...others, key.lines.trimEnd(), ''].join('\n'), { mode: 0o600 })
  await rename(draft, to.knownHosts)
}
