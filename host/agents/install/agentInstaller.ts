import { mkdir, mkdtemp, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { discardFolder } from '../../discardFolder.ts'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import { createKeyedQueue } from '../../keyedQueue.ts'
import { fetchDistribution } from '../acpRegistry/fetchDistribution.ts'
import {
  defineRegistryAgent,
  readRegistryAgents,
  registryAgentFolder,
  registryAgentKind,
  writeRegistryAgent,
} from '../acpRegistry/registryAgents.ts'
import type { ListedAgent } from '../acpRegistry/registryIndex.ts'
import { runsFrom } from '../../runningPrograms.ts'
import { agentErrorMessage } from '../agentErrorMessage.ts'
import { startAgentProcess } from '../agentProcess.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { findExecutable } from '../findExecutable.ts'
import { locateAgent } from '../locateAgent.ts'
import { installPackage, latestVersion } from './npm.ts'
import { copiesFolder, readOwnCopies, switchToCopy, type OwnCopy } from './ownCopies.ts'
import { ownPlace } from '../../trust/trustedPlace.ts'

export type Installable = AgentDefinition & { npm: string }

/** Installs agents into the host's data folder. What the user installed is never touched. */
export type AgentInstaller = {
  /** Installs the newest version of an agent from the built-in table. */
  install(definition: Installable): Promise<void>
  remove(definition: Installable): Promise<void>
  /** Installs the version that the registry lists. */
  installListed(agent: ListedAgent): Promise<void>
  removeListed(agentId: string): Promise<void>
  close(): Promise<void>
}

export function createAgentInstaller(host: HostContext): AgentInstaller {
  const queue = createKeyedQueue()
  const running = new Set<Promise<void>>()
  const closing = new AbortController()
  const { signal } = closing

  function inTurn(kind: string, work: () => Promise<void>): Promise<void> {
    const run = queue(kind, work).finally(() => running.delete(run))
    running.add(run)
    return run
  }

  async function install(definition: Installable): Promise<void> {
    const { kind, label, npm: name, adapts, oldestNode } = definition
    if (oldestNode && oldestNode.localeCompare(process.versions.node, 'en', { numeric: true }) > 0) {
      const message = `${label} needs Node.js ${oldestNode} or newer. Install it, then start Quorvane again.`
      throw new HostError(422, 'node_too_old', message)
    }
    const version = await latestVersion(name, { folder: host.dataDir, signal })
    const needsProgram = adapts !== undefined && findExecutable(adapts.program, host.agentPath) !== undefined
    const before = readOwnCopies(host)[kind]
    if (before?.version === version && before.needsProgram === needsProgram && runnableIn(definition, before))
      return

    await addCopy(copiesFolder(host, kind), version, before?.folder, async (folder) => {
      const copy = { version, needsProgram, folder: basename(folder), installedAt: new Date().toISOString() }
      // Leave out an adapter's optional packages. They contain another copy of the agent's program, four
      // times the adapter's size.
      await installPackage({ name, version, omitOptional: needsProgram }, { folder, signal })
      await tryOut(`${name} ${version}`, runnableIn(definition, copy), folder)
      switchToCopy(host, kind, copy)
    })
  }

  async function installListed(listed: ListedAgent): Promise<void> {
    const { id, name: label, version } = listed
    const before = readRegistryAgents(host).get(id)
    if (before?.version === version && findExecutable(before.command, '')) return

    await addCopy(registryAgentFolder(host, id), version, before?.folder, async (folder) => {
      const launch = await fetchDistribution(host, listed, { folder, signal })
      const agent = {
        ...launch,
        label,
        version,
        folder: basename(folder),
        installedAt: new Date().toISOString(),
      }
      await tryOut(`${label} ${version}`, defineRegistryAgent(id, agent), folder)
      writeRegistryAgent(host, id, agent)
    })
  }

  function runnableIn(definition: Installable, copy: OwnCopy): AgentDefinition | undefined {
    const located = locateAgent(host, definition, copy)
    const folder = join(copiesFolder(host, definition.kind), copy.folder)
    return located.state === 'ready' && located.runnable.command.startsWith(folder)
      ? located.runnable
      : undefined
  }

  async function tryOut(
    name: string,
    definition: AgentDefinition | undefined,
    folder: string,
  ): Promise<void> {
    const broken = (why = '') =>
      new HostError(502, 'agent_broken', `${name} does not work here.\n${why}`.trim())
    if (!definition) throw broken()
    const cwd = ownPlace(folder)
    const start = { cwd, signal, appVersion: host.appVersion, capabilities: {}, handlers: () => undefined }
    const agent = await startAgentProcess({ ...start, definition }).catch((error: unknown) => {
      throw broken(agentErrorMessage(error))
    })
    await agent.stop()
  }

  return {
    install: (definition) => inTurn(definition.kind, () => install(definition)),
    remove: ({ kind }) =>
      inTurn(kind, () => {
        switchToCopy(host, kind, undefined)
        return discardFolder(copiesFolder(host, kind))
      }),
    installListed: (agent) => inTurn(registryAgentKind(agent.id), () => installListed(agent)),
    removeListed: (agentId) =>
      inTurn(registryAgentKind(agentId), () => {
        writeRegistryAgent(host, agentId, undefined)
        return discardFolder(registryAgentFolder(host, agentId))
      }),
    async close() {
      closing.abort()
      await Promise.allSettled(running)
    },
  }
}

/**
 * Installs an agent into a new folder beside the copy in use, and deletes unused older copies. `fill`
 * installs the files into the new folder, tries the agent out, and then makes the host use the new copy.
 */
async function addCopy(
  copies: string,
  version: string,
  inUse: string | undefined,
  fill: (folder: string) => Promise<void>,
): Promise<void> {
  await mkdir(copies, { recursive: true })
  const folder = await mkdtemp(join(copies, `${version}-`))
  try {
    await fill(folder)
  } catch (error) {
    await discardFolder(folder)
    throw error
  }
  // Keep the previous copy of the agent, which threads may be about to start, and all copies that are still
  // running.
  const older = (await readdir(copies))
    .filter((entry) => entry !== basename(folder) && entry !== inUse)
    .map((entry) => join(copies, entry))
  await Promise.all(older.filter((copy) => !runsFrom(copy)).map(discardFolder))
}
