import * as z from 'zod'
import {
  type MemoryCommand,
  MemoryCommandSchema,
} from '../../renderer/contracts/records/extensions/memory.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { repositoryKeyOf } from '../../renderer/contracts/wire/gitRemote.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import { mainRemote, readRemotes } from '../git/remotes.ts'
import { findRepository } from '../git/repository.ts'
import type { Histories } from '../history/histories.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { post } from '../http/route.ts'
import { createLearning } from './learnFromThreads.ts'
import { createMemories } from './memories.ts'
import { chooseMemoryKeeper } from './memoryKeeper.ts'
import { MemoryStateSchema, type ProjectRepoKeys } from './memoryState.ts'
import { askAboutMemory, lastTidying, tidyMemories, undoTidying } from './tidyMemories.ts'

const CHECK_MS = 10 * 60_000
const RETRY_MS = 3_600_000
const DAY_MS = 24 * 3_600_000

/**
 * Gives this machine's windows, paired clients, and other hosts of the same user access to what agents
 * remember.
 */
export function serveMemory(
  host: HostContext,
  agents: AgentRegistry,
  histories: Histories,
): Required<Pick<HostModule, 'routes' | 'procedures' | 'capabilities' | 'close'>> {
  const { store, settings } = host
  const memories = createMemories(store)
  const learning = createLearning(host, histories)
  let dreaming: Promise<{ report?: string }> | undefined

  /**
   * Learns new notes and tidies the old ones. Only one run at a time, because two would read the same
   * messages.
   */
  function dream(signal: AbortSignal): Promise<{ report?: string }> {
    const keeper = chooseMemoryKeeper(host, agents)
    const ask = (prompt: string) => askAboutMemory(host, agents, keeper, prompt, signal)
    const run = async () =>
      tidyMemories(host, memories, ask, await learning.learn(memories, ask, keeper?.mayRead))
    dreaming ??= run().finally(() => (dreaming = undefined))
    return dreaming
  }

  const waitingCount = () => learning.waitingCount(chooseMemoryKeeper(host, agents)?.mayRead)

  const ending = new AbortController()
  let triedAt = 0
  const timer = setInterval(() => {
    const isRested = Date.now() - Date.parse(learning.lastAt() ?? '1970-01-01') >= DAY_MS
    if (!learning.isOn() || !isRested || waitingCount() === 0 || Date.now() < triedAt + RETRY_MS) return
    triedAt = Date.now()
    dream(ending.signal).catch((error: unknown) => host.log('memory', String(error)))
  }, CHECK_MS).unref()

  async function run(command: MemoryCommand, signal: AbortSignal): Promise<unknown> {
    switch (command.action) {
      case 'entries':
        return memories.entries(command.projectId)
      case 'save':
        return memories.save(command.entry)
      case 'delete':
        return memories.remove(command.id)
      case 'dream':
        return dream(signal)
      case 'undo':
        return undoTidying(host, memories)
      case 'status': {
        const { enabled, syncEnabled } = settings.read().memory
        const last = lastTidying(host)
        return {
          enabled,
          syncEnabled,
          // This host can learn notes from conversations. Whether it does is a setting.
          learning: true,
          captureTiming: 'settle-2m',
          pendingCandidates: waitingCount(),
          threadMode: learning.modeOf(command.threadId),
          entryCount: memories.entries().length,
          lastDreamAt: last?.at ?? null,
          lastDreamSummary: last?.summary ?? null,
          lastDreamRunId: last?.id ?? null,
          lastDreamCounts: last?.counts ?? null,
        }
      }
      case 'suggestions':
        return []
      case 'thread-mode':
        return learning.setMode(command.threadId, command.mode)
      case 'suggestion':
        throw new HostError(404, 'suggestion_not_found', 'This host has made no such suggestion.')
      case 'sync-export':
        return memories.exportState(ownKeys(command.projectRepoKeys))
      case 'sync-merge': {
        const keys = ownKeys(command.projectRepoKeys)
        const changed = memories.merge(MemoryStateSchema.parse(command.state), keys)
        return { changed, state: memories.exportState(keys) }
      }
      default:
        return command satisfies never
    }
  }

  /**
   * Returns only this host's own projects. Windows send the projects of all paired hosts, but notes about the
   * others must not be stored here.
   */
  const ownKeys = (keys: ProjectRepoKeys): ProjectRepoKeys =>
    Object.fromEntries(Object.entries(keys).filter(([id]) => host.catalog.project(id)))

  async function projectRepoKeys(): Promise<ProjectRepoKeys> {
    const pairs = host.catalog.projects().map(async ({ id, location }) => {
      const repository = await findRepository(locationHostPath(location)).catch(() => undefined)
      const remote = repository && mainRemote(await readRemotes(repository))
      const key = remote && repositoryKeyOf(remote.url)
      return key ? [[id, key]] : []
    })
    return Object.fromEntries((await Promise.all(pairs)).flat()) as ProjectRepoKeys
  }

  return {
    close() {
      clearInterval(timer)
      ending.abort()
    },
    capabilities: { memoryCatalog: { versions: [1] } },
    procedures: [procedure('memoryCommand', (command, { signal }) => run(command, signal))],
    routes: [
      post(
        '/api/memory/catalog',
        'session:operate',
        '4 MB',
        MemoryCommandSchema,
        async ({ body, signal }) => ({
          action: body.action,
          result: await run(body, signal),
        }),
      ),
      post('/api/memory/sync', 'session:operate', '64 MB', z.unknown(), async ({ body }) => {
        const { enabled, syncEnabled } = settings.read().memory
        if (!enabled || !syncEnabled) return { synced: false }
        const state = MemoryStateSchema.safeParse(body)
        if (!state.success)
          throw new HostError(
            422,
            'memory_unreadable',
            "This host can't read these memories. Update Quorvane on both machines.",
          )
        const repoKeys = await projectRepoKeys()
        memories.merge(state.data, repoKeys)
        return { synced: true, state: memories.exportState(repoKeys) }
      }),
    ],
  }
}
