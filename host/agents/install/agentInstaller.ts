import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import { agentErrorMessage } from '../agentErrorMessage.ts'
import { startAgentProcess } from '../agentProcess.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { findExecutable } from '../findExecutable.ts'
import { locateAgent } from '../locateAgent.ts'
import { installPackage, latestVersion } from './npm.ts'
import { copiesFolder, readOwnCopies, switchToCopy, type OwnCopy } from './ownCopies.ts'

export type Installable = AgentDefinition & { npm: string }

/** Installs the newest version of an agent into the host's data folder. What the user installed is never touched. */
export type AgentInstaller = {
  /** Who asks while it runs waits for the same run. */
  install(definition: Installable): Promise<void>
  close(): Promise<void>
}

export function createAgentInstaller(host: HostContext): AgentInstaller {
  const running = new Map<string, Promise<void>>()
  const closing = new AbortController()
  const { signal } = closing

  /** Beside the copy in use, which stays until the new one has answered. */
  async function install(definition: Installable): Promise<void> {
    const { kind, npm: name, adapts } = definition
    const version = await latestVersion(name, { folder: host.dataDir, signal })
    const needsProgram = adapts !== undefined && findExecutable(adapts.program, host.agentPath) !== undefined
    const before = readOwnCopies(host)[kind]
    const isUsable = before && before.needsProgram === needsProgram && isInPlace(definition, before)
    if (isUsable && before.version === version) return

    const copies = copiesFolder(host, kind)
    await mkdir(copies, { recursive: true })
    const folder = await mkdtemp(join(copies, `${version}-`))
    const copy = { version, needsProgram, folder: basename(folder), installedAt: new Date().toISOString() }
    try {
      // An adapter's optional packages are a second copy of the program, four times its own size.
      await installPackage({ name, version, omitOptional: needsProgram }, { folder, signal })
      await tryOut(definition, copy, folder)
    } catch (error) {
      await rm(folder, { recursive: true, force: true })
      throw error
    }
    switchToCopy(host, kind, copy)
    // Threads may still run on the one before.
    const older = (await readdir(copies)).filter((entry) => entry !== copy.folder && entry !== before?.folder)
    await Promise.allSettled(older.map((entry) => rm(join(copies, entry), { recursive: true, force: true })))
  }

  function isInPlace(definition: Installable, copy: OwnCopy): boolean {
    const located = locateAgent(host, definition, copy)
    const folder = join(copiesFolder(host, definition.kind), copy.folder)
    return located.state === 'ready' && located.runnable.command.startsWith(folder)
  }

  async function tryOut(definition: Installable, copy: OwnCopy, cwd: string): Promise<void> {
    const located = locateAgent(host, definition, copy)
    const broken = (why = '') =>
      new HostError(
        502,
        'agent_broken',
        `${definition.npm} ${copy.version} does not work here.\n${why}`.trim(),
      )
    if (located.state !== 'ready' || !isInPlace(definition, copy)) throw broken()
    const start = { cwd, signal, appVersion: host.appVersion, capabilities: {}, handlers: () => undefined }
    const agent = await startAgentProcess({ ...start, definition: located.runnable }).catch(
      (error: unknown) => {
        throw broken(agentErrorMessage(error))
      },
    )
    await agent.stop()
  }

  return {
    install(definition) {
      const { kind } = definition
      const run = running.get(kind) ?? install(definition).finally(() => running.delete(kind))
      running.set(kind, run)
      return run
    },
    async close() {
      closing.abort()
      await Promise.allSettled(running.values())
    },
  }
}
