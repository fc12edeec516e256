import { readForeignText } from '../../files/readForeignFile.ts'
import { createHash } from 'node:crypto'
import { chmod } from 'node:fs/promises'
import { join } from 'node:path'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { findExecutable } from '../findExecutable.ts'
import { installPackage } from '../install/npm.ts'
import { download } from './download.ts'
import type { ListedAgent } from './registryIndex.ts'
import { pathInside, unpackArchive } from './unpackArchive.ts'

type Launch = Pick<AgentDefinition, 'command' | 'args' | 'env'>
type Place = { folder: string; signal: AbortSignal }
type Distribution = Required<ListedAgent['distribution']>

/**
 * Matches plain package names, but no URLs, folders or options. This way, the package manager always
 * downloads from the user's own registry, and verifies the download.
 */
const NPM_PACKAGE = /^((?:@[a-z\d][\w.-]*\/)?[a-z\d][\w.-]*)(?:@(\d+\.\d+\.\d+[\w.+-]*))?$/i
const PYTHON_PACKAGE = /^[a-z\d][\w.-]*(?:\[[\w,-]+\])?(?:(?:==|@)[\w.+-]+)?$/i
const ARCHIVE_LIMITS = { maxBytes: 600 * 1024 * 1024, timeoutMs: 600_000 }

/** The registry's name for this platform. */
export const REGISTRY_PLATFORM = [
  process.platform === 'win32' ? 'windows' : process.platform,
  { x64: 'x86_64', arm64: 'aarch64' }[process.arch as string] ?? process.arch,
].join('-')

/** Installs an agent from the protocol's registry into an empty folder, and returns how to start it. */
export async function fetchDistribution(
  host: HostContext,
  agent: ListedAgent,
  place: Place,
): Promise<Launch> {
  const { npx, uvx, binary: { [REGISTRY_PLATFORM]: binary } = {} } = agent.distribution
  if (npx) return fromNpm(agent, npx, place)
  if (binary?.sha256) return fromArchive(agent, binary, place)
  const uvxProgram = findExecutable('uvx', host.agentPath)
  if (uvx && uvxProgram) {
    if (!PYTHON_PACKAGE.test(uvx.package)) throw refusal(`${agent.name} has no valid package name.`)
    return { command: uvxProgram, args: [uvx.package, ...(uvx.args ?? [])], env: uvx.env }
  }
  if (uvx) throw refusal(`${agent.name} needs uvx, which is not installed on this machine.`)
  if (!binary) throw refusal(`${agent.name} isn't available for this machine (${REGISTRY_PLATFORM}).`)
  const source = agent.website ?? agent.repository ?? 'its makers'
  throw refusal(
    `The registry lists no checksum for ${agent.name}, so Quorvane won't run its download. Get it from ${source}.`,
  )
}

async function fromNpm(
  agent: ListedAgent,
  { package: spec, args = [], env }: Distribution['npx'],
  place: Place,
): Promise<Launch> {
  const [, name, version = agent.version] = NPM_PACKAGE.exec(spec) ?? []
  if (!name || !/^\d/.test(version)) throw refusal(`${agent.name} has no valid package name.`)
  await installPackage({ name, version, omitOptional: false }, place)
  const modules = join(place.folder, 'node_modules')
  const { bin } = JSON.parse(await readForeignText(join(modules, name, 'package.json'))) as {
    bin?: string | object
  }
  // Choose the program that is named like the package, as npx does, or else the first one.
  const ownName = name.split('/').at(-1)!
  const names = typeof bin === 'object' ? Object.keys(bin) : [ownName]
  const command = findExecutable(
    names.includes(ownName) ? ownName : (names[0] ?? ownName),
    join(modules, '.bin'),
  )
  if (!command) throw refusal(`${name} ${version} contains no program.`)
  return { command, args, env }
}

async function fromArchive(
  agent: ListedAgent,
  entry: Distribution['binary'][string],
  { folder, signal }: Place,
): Promise<Launch> {
  const { archive, sha256, cmd, args = [], env } = entry
  const command = pathInside(folder, cmd)
  const bytes = await download(archive, { ...ARCHIVE_LIMITS, signal })
  if (createHash('sha256').update(bytes).digest('hex') !== sha256?.toLowerCase())
    throw refusal(`The download of ${agent.name} is not what the registry lists: its checksum differs.`)
  await unpackArchive(bytes, { name: new URL(archive).pathname, folder, command })
  await chmod(command, 0o755).catch(() => {
    throw refusal(`The download of ${agent.name} contains no ${cmd}.`)
  })
  return { command, args, env }
}

const refusal = (message: string) => new HostError(422, 'agent_not_installable', message)
