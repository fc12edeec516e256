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
  /** More files with the keys of trusted machines, such as the user's own `known_hosts`. */
  alsoKnown?: string
  /** Accepts the key of a machine that has no trusted key yet. A changed key is always refused. */
  acceptsNewKey?: boolean
}

const CONNECT_SECONDS = 15
/**
 * How long a command may run. Installing the host over a slow line takes minutes. But an unreachable disk of
 * the remote machine, or a proxy on the way, can block a command forever, and it would never be retried.
 */
const LONGEST_RUN_MS = 30 * 60_000
const LONGEST_LOOK_MS = 60_000
/** Installing the host can print a lot, so only the end of the errors is kept. */
const MAX_ERROR_LENGTH = 4000
/** The exit code if `ssh` itself failed. Any other comes from the remote command. */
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
    // Override the user's own settings for the remote machine. They are meant for a terminal, and may run
    // commands or forward ports.
    UserKnownHostsFile: `"${knownHosts}" ${alsoKnown}`.trim(),
    UpdateHostKeys: 'no',
    // Prints the reason of a failure, but not the machine's greeting or mere notices.
    LogLevel: 'ERROR',
    ForwardAgent: 'no',
    ForwardX11: 'no',
    PermitLocalCommand: 'no',
    RemoteCommand: 'none',
    RequestTTY: 'no',
    // Don't share a connection with the user's terminals. A shared connection shows no host key, and it would
    // keep our port forwards and processes running after our own `ssh` has ended.
    ControlMaster: 'no',
    ControlPath: 'none',
    ControlPersist: 'no',
    // Store the machine's name as plain text. A hashed name can't be found when the machine's key is
    // replaced, so the old key would stay trusted.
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
  // `ssh` must not wait for a password: it has no terminal of its own, and may open no dialog.
  const env = { ...userEnvironment(), SSH_ASKPASS_REQUIRE: 'never' }
  return spawn(programPath('ssh'), args, { ...OWN_GROUP, cwd: homedir(), env, windowsHide: true })
}

type RunOptions = {
  input?: string | Readable
  signal?: AbortSignal | undefined
  /** Reads only what the machine sends before a login, such as its host key. */
  withoutLogin?: boolean
}

/** Runs a command on the remote machine and returns its output. */
export async function runSsh(
  to: SshTarget,
  command: string,
  { input, signal, withoutLogin }: RunOptions = {},
): Promise<string> {
  // Hide this computer's other lists of known host keys from `ssh`, because it only reports a key that it
  // doesn't know yet.
  const nobody: Record<string, string> = withoutLogin
    ? { PreferredAuthentications: 'none', GlobalKnownHostsFile: 'none', VerifyHostKeyDNS: 'no' }
    : {}
  const child = startSsh([...sshArguments(to, { ClearAllForwardings: 'yes', ...nobody }), command])
  // The user's proxy command would keep the streams open, so stop it, too.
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
  // Ignore write errors: `ssh` may exit before it has read all input, and its exit code gives the reason.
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
    throw remoteFailure(to, errors.trim().split('\n').slice(-3).join(' '))
  }
  return Buffer.concat(output).toString('utf8')
}

/** Returns an error that happened on the remote machine, with that machine's own message. */
export function remoteFailure({ target }: SshTarget, said?: string): HostError {
  const reason = /ENOSPC|EDQUOT|no space left|insufficient space|quota exceeded/i.test(said ?? '')
    ? `The disk of ${target} is full. Free some space there, then connect again.`
    : said || `The answer from ${target} can't be read.`
  return new HostError(502, 'far_host_failed', reason)
}

export function explainMissing(error: unknown): unknown {
  if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return error
  return new HostError(501, 'ssh_not_installed', 'The program "ssh" is not installed on this machine.')
}

/**
 * Returns advice for a machine that was installed anew: the user has to remove its old key from a file. Not
 * used for environments, whose new key the user can trust with a button.
 */
function forgetOldKey(errors: string): string {
  const [, file, line] = /^Offending .*key in (.+):(\d+)\s*$/m.exec(errors) ?? []
  return file ? ` If you have installed it anew, remove line ${line} of ${file}, then reconnect.` : ''
}

/** Turns the errors of `ssh` into one sentence that says what to do. Unknown errors are quoted. */
export function explainSshFailure({ target, acceptsNewKey }: SshTarget, errors: string): HostError {
  const said = (pattern: RegExp) => pattern.test(errors)
  const refuseKey = (reason: string) => new HostError(403, 'ssh_host_key_refused', reason)
  if (said(/REMOTE HOST IDENTIFICATION HAS CHANGED/i)) {
    const news = `${target} has a different host key than before, so nothing was sent. Check that it is still your machine.`
    return refuseKey(acceptsNewKey ? news + forgetOldKey(errors) : news)
  }
  if (said(/Host key verification failed/i)) {
    // Whether the refused key is that of a jump host. These keys are checked with the user's own settings, so
    // the user has to trust them in a terminal.
    const isOnTheWay = said(/^kex_exchange_identification:|UNKNOWN port/m)
    return refuseKey(
      isOnTheWay
        ? `The connection to ${target} goes through a machine whose host key is not trusted yet. Run "ssh ${target}" in a terminal once.`
        : `The host key of ${target} is not trusted yet.`,
    )
  }
  const [denied, who = target, methods = ''] = /^(?:(\S+): )?Permission denied \((.*)\)/im.exec(errors) ?? []
  if (denied || said(/Too many authentication failures|no such identity/i)) {
    const advice =
      /^(password|keyboard-interactive)(,|$)/.test(methods) && !methods.includes('publickey')
        ? `${who} requires a password or code at each login, which isn't supported here. Allow logins there with only a key.`
        : `${who} refused the login. Load your key into the SSH agent or choose its file. Passwords aren't supported.`
    return new HostError(401, 'ssh_login_refused', advice)
  }
  const line = errors.trim().split('\n').at(-1)?.trim()
  return new HostError(502, 'ssh_failed', line || `The connection to ${target} was closed.`)
}
