import { type ChildProcess, spawn } from 'node:child_process'
import { homedir } from 'node:os'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { HostError } from '../http/hostError.ts'
import { OWN_GROUP, signalGroup } from '../processGroup.ts'
import { programPath } from '../programPath.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'

/** How to reach a machine. The user's own SSH settings fill in the rest: aliases, jump hosts, keys. */
export type SshTarget = {
  target: string
  port?: number | undefined
  identityFile?: string | undefined
  /** Where we keep the host keys that the user trusts. */
  knownHosts: string
  /** Others that also count, such as the user's own. */
  alsoKnown?: string
  /** Takes the key of a machine that nobody has met yet. A changed key is refused in any case. */
  acceptsNewKey?: boolean
}

const CONNECT_SECONDS = 15
/**
 * Installing there takes minutes over a slow line. But a disk of that machine that is out of reach, or a program on the way
 * there, may keep a command for good, and nobody would try again.
 */
const LONGEST_RUN_MS = 30 * 60_000
const LONGEST_LOOK_MS = 60_000
/** What is said to a far machine is short, but installing there is not. */
const MAX_ERROR_LENGTH = 4000
/** Any other exit code is that of the command there. */
const OWN_FAILURE = 255

export function sshArguments(
  { target, port, identityFile, knownHosts, alsoKnown = '', acceptsNewKey }: SshTarget,
  options: Readonly<Record<string, string>> = {},
  switches: readonly string[] = [],
): string[] {
  const settings: Record<string, string> = {
    BatchMode: 'yes',
    ConnectTimeout: String(CONNECT_SECONDS),
    ServerAliveInterval: '10',
    ServerAliveCountMax: '3',
    StrictHostKeyChecking: acceptsNewKey ? 'accept-new' : 'yes',
    // The user's own settings may run commands or forward ports that are meant for their terminal.
    UserKnownHostsFile: `"${knownHosts}" ${alsoKnown}`.trim(),
    UpdateHostKeys: 'no',
    // What it says tells us why it failed. The machine's greeting and mere notices would only stand in the way.
    LogLevel: 'ERROR',
    ForwardAgent: 'no',
    ForwardX11: 'no',
    PermitLocalCommand: 'no',
    RemoteCommand: 'none',
    RequestTTY: 'no',
    // A connection that the user's terminals share shows no host key, and its forwards and processes outlive ours.
    ControlMaster: 'no',
    ControlPath: 'none',
    ControlPersist: 'no',
    // A hashed name can't be found again when its key is replaced: the old one would stay trusted.
    HashKnownHosts: 'no',
    ...options,
  }
  return [
    ...Object.entries(settings).flatMap(([name, value]) => ['-o', `${name}=${value}`]),
    ...(identityFile ? ['-o', 'IdentitiesOnly=yes', '-i', identityFile] : []),
    ...(port ? ['-p', String(port)] : []),
    ...switches,
    '--',
    target,
  ]
}

export function startSsh(args: readonly string[]): ChildProcess {
  // Without a terminal of its own it can't stop to ask there.
  const env = { ...userEnvironment(), SSH_ASKPASS_REQUIRE: 'never' }
  return spawn(programPath('ssh'), args, { ...OWN_GROUP, cwd: homedir(), env, windowsHide: true })
}

type RunOptions = {
  input?: string | Readable
  signal?: AbortSignal | undefined
  /** Only to see what the machine answers before. */
  withoutLogin?: boolean
}

/** Runs a command on the far machine and answers what it printed. */
export async function runSsh(
  to: SshTarget,
  command: string,
  { input, signal, withoutLogin }: RunOptions = {},
): Promise<string> {
  // A key that this computer knows from elsewhere would not be told.
  const nobody: Record<string, string> = withoutLogin
    ? { PreferredAuthentications: 'none', GlobalKnownHostsFile: 'none', VerifyHostKeyDNS: 'no' }
    : {}
  const child = startSsh([...sshArguments(to, { ClearAllForwardings: 'yes', ...nobody }), command])
  // With the program that leads there: it would keep the streams open.
  const stop = () => signalGroup(child, 'SIGTERM')
  signal?.addEventListener('abort', stop, { once: true })
  const limit = setTimeout(stop, withoutLogin ? LONGEST_LOOK_MS : LONGEST_RUN_MS)
  const output: Buffer[] = []
  let errors = ''
  child.stdout?.on('data', (chunk: Buffer) => output.push(chunk))
  child.stderr?.on('data', (chunk: Buffer) => {
    errors = (errors + chunk.toString('utf8')).slice(-MAX_ERROR_LENGTH)
  })
  const ended = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject).once('close', resolve)
  })
  // It may end without reading everything; how it ended says why.
  const { stdin } = child
  stdin?.on('error', () => undefined)
  if (typeof input === 'string' || input === undefined) stdin?.end(input)
  else if (stdin) void pipeline(input, stdin).catch(() => undefined)
  const exitCode = await ended
    .catch((error: unknown) => Promise.reject(explainMissing(error)))
    .finally(() => {
      clearTimeout(limit)
      signal?.removeEventListener('abort', stop)
    })
  if (exitCode === OWN_FAILURE || exitCode === null) throw explainSshFailure(to, errors)
  if (exitCode !== 0) {
    throw farFailure(to, errors.trim().split('\n').slice(-3).join(' '))
  }
  return Buffer.concat(output).toString('utf8')
}

/** What went wrong on the far machine itself, in its own words. */
export function farFailure({ target }: SshTarget, said?: string): HostError {
  const reason = /ENOSPC|EDQUOT|no space left|insufficient space|quota exceeded/i.test(said ?? '')
    ? `The disk of ${target} is full. Free some space there, then connect again.`
    : said || `${target} gave no answer that we understand.`
  return new HostError(502, 'far_host_failed', reason)
}

export function explainMissing(error: unknown): unknown {
  if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return error
  return new HostError(501, 'ssh_not_installed', 'The program "ssh" is not installed on this machine.')
}

/** The only way on for somebody who has set up that machine anew. Environments have a button for it. */
function forgetOldKey(errors: string): string {
  const [, file, line] = /^Offending .*key in (.+):(\d+)\s*$/m.exec(errors) ?? []
  return file ? ` If you have installed it anew, remove line ${line} of ${file}, then reconnect.` : ''
}

/** What `ssh` says, as one sentence with a way out. Anything else is the far machine's own. */
export function explainSshFailure({ target, acceptsNewKey }: SshTarget, errors: string): HostError {
  const said = (pattern: RegExp) => pattern.test(errors)
  const refuseKey = (reason: string) => new HostError(403, 'ssh_host_key_refused', reason)
  if (said(/REMOTE HOST IDENTIFICATION HAS CHANGED/i)) {
    const news = `${target} shows another host key than before, so nothing was sent. Check that it is still your machine.`
    return refuseKey(acceptsNewKey ? news + forgetOldKey(errors) : news)
  }
  if (said(/Host key verification failed/i)) {
    // Those on the way there are checked by the user's own settings.
    const isOnTheWay = said(/^kex_exchange_identification:|UNKNOWN port/m)
    return refuseKey(
      isOnTheWay
        ? `The way to ${target} leads over a machine whose host key is not trusted yet. Run "ssh ${target}" in a terminal once.`
        : `The host key of ${target} is not trusted yet.`,
    )
  }
  const [denied, who = target, methods = ''] = /^(?:(\S+): )?Permission denied \((.*)\)/im.exec(errors) ?? []
  if (denied || said(/Too many authentication failures|no such identity/i)) {
    const advice =
      /^(password|keyboard-interactive)(,|$)/.test(methods) && !methods.includes('publickey')
        ? `${who} wants a password or a code at each login, which can't be asked for here. Let a key be enough there.`
        : `${who} refused the login. Load your key into the SSH agent or choose its file; passwords are not asked for.`
    return new HostError(401, 'ssh_login_refused', advice)
  }
  const line = errors.trim().split('\n').at(-1)?.trim()
  return new HostError(502, 'ssh_failed', line || `The connection to ${target} was closed.`)
}
