import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import * as tar from 'tar'
import type { Scope } from '../../renderer/contracts/wire/scopes.ts'
import { projectRoot } from '../projectRoot.ts'
import { HostError } from '../http/hostError.ts'
import {
  ANSWER_MARK,
  type RemoteAnswer,
  remoteProgram,
  type RemoteRequest,
  RUN_NODE,
} from './remoteProgram.ts'
import { remoteFailure, runSsh, type SshTarget } from './ssh.ts'

export type RemoteHost = {
  port: number
  credential: string
  /** The version of the running host, if we started it from another build than this host's. */
  otherVersion?: string | undefined
}

type StartOptions = {
  signal?: AbortSignal
  /** The rights that the credential grants on the remote host. All by default. */
  scopes?: readonly Scope[]
}

/** Finds or starts the host of a remote machine, and installs it first if it is missing. */
export async function startRemoteHost(
  to: SshTarget,
  { signal, scopes }: StartOptions = {},
): Promise<RemoteHost> {
  const start = { action: 'start', scopes } as const
  let answer = await askRemoteMachine(to, start, signal)
  if (answer.kind === 'missing') {
    await installBuild(to, answer.folder, signal)
    answer = await askRemoteMachine(to, start, signal)
  }
  const { link: address = '', otherVersion } = answer.kind === 'running' ? answer : {}
  const link = URL.canParse(address) ? new URL(address) : undefined
  const credential = link && new URLSearchParams(link.hash.slice(1)).get('token')
  if (!link || !credential) throw remoteFailure(to, `The host on ${to.target} didn't start.`)
  return { port: Number(link.port), credential, otherVersion }
}

/**
 * Installs our current build on a remote machine, next to the one that runs there. This takes minutes and may
 * fail.
 */
export async function prepareRemoteHost(to: SshTarget, signal?: AbortSignal): Promise<void> {
  const answer = await askRemoteMachine(to, { action: 'prepare' }, signal)
  if (answer.kind === 'missing') await installBuild(to, answer.folder, signal)
}

/**
 * Stops the host that we started on the remote machine, and with it its agents. The next start runs our
 * current build.
 */
export async function stopRemoteHost(to: SshTarget): Promise<void> {
  await askRemoteMachine(to, { action: 'stop' })
}

async function askRemoteMachine(
  to: SshTarget,
  request: Omit<RemoteRequest, 'build' | 'version'>,
  signal?: AbortSignal,
): Promise<RemoteAnswer> {
  const { id, version } = await ownBuild()
  const input = remoteProgram({ ...request, build: id, version })
  const output = await runSsh(to, RUN_NODE, { input, signal })
  const line = output.split('\n').find((each) => each.startsWith(ANSWER_MARK))
  if (!line) throw remoteFailure(to)
  const answer = JSON.parse(line.slice(ANSWER_MARK.length)) as RemoteAnswer
  if (answer.kind === 'no-node') {
    throw remoteFailure(to, `${to.target} needs Node 20.19 or newer. Install it there, then connect again.`)
  }
  if (answer.kind === 'failed') throw remoteFailure(to, answer.reason)
  return answer
}

type Build = { id: string; version: string; hostDir: string }

let build: Promise<Build> | undefined

/**
 * Returns the build that this host runs. Its id changes with the code, so that files of two builds never mix.
 */
function ownBuild(): Promise<Build> {
  return (build ??= readBuild().catch((error: unknown) => {
    // Look for the build again on the next call, because it may be created while this host runs.
    build = undefined
    throw error
  }))
}

async function readBuild(): Promise<Build> {
  const beside = dirname(fileURLToPath(import.meta.url))
  const hostDir = existsSync(join(beside, 'main.js')) ? beside : join(projectRoot(), 'dist', 'host')
  if (!existsSync(join(hostDir, 'main.js'))) {
    throw new HostError(501, 'build_missing', 'This host runs from source. Run "npm run build" first.')
  }
  const hash = createHash('sha256')
  const files = (await readdir(hostDir, { recursive: true })).filter((name) =>
    /\.(c?js|json|node)$/.test(name),
  )
  for (const name of files.sort()) hash.update(await readFile(join(hostDir, name)))
  const about = await readFile(join(hostDir, 'package', 'package.json'), 'utf8')
  const { version } = JSON.parse(about) as { version: string }
  return { id: hash.digest('hex').slice(0, 16), version, hostDir }
}

async function installBuild(to: SshTarget, folder: string, signal?: AbortSignal) {
  const { hostDir } = await ownBuild()
  const send = async (cwd: string, into: string) =>
    // Remove a partial copy, which may be what fills the disk.
    runSsh(to, `sh -c 'mkdir -p "$0" && tar -xzf - -C "$0" || { rm -rf "$0"; exit 1; }' ${quote(into)}`, {
      // The cast is needed because the library's stream type is older than Node's.
      input: tar.create({ cwd, gzip: true, portable: true }, await readdir(cwd)) as never,
      signal,
    })
  // Install only the packages that a host needs. Those for the client and for building are seven times as
  // large.
  await send(join(hostDir, 'package'), folder)
  await send(hostDir, `${folder}/dist/host`)
  await askRemoteMachine(to, { action: 'install' }, signal)
}

/** Quotes a path for the remote machine's shell, whichever that is. */
const quote = (path: string) => `'${path.replaceAll("'", `'\\''`)}'`
