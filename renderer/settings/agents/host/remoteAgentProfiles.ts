import { useEffect } from 'react'
import { create } from 'zustand'
import type {
  AgentProfileCommand,
  AgentProfilesAnswer,
} from '../../../contracts/records/agents/agentProfileCommand.ts'
import { t } from '../../../frame/text/t.ts'
import { withClient } from '../../../remote/clients/withClient.ts'
import { useOnlineGeneration } from '../../../remote/servers/useOnlineGeneration.ts'
import { isHostGenerationCurrent } from '../../../remote/settings/hostSettings.ts'
import { useSettingsNewsStore } from '../../../remote/settings/settingsNews.ts'
import { PerHost } from '../../../runtime/connections/connectedHost.ts'
import { connectionGeneration } from '../../../runtime/connections/connectionGeneration.ts'

/** The profiles of a paired host. After a failed read, the previously read ones stay. */
export type RemoteAgentProfiles = {
  generation: number
  profiles?: AgentProfilesAnswer['profiles'] | undefined
  error?: unknown
}

export const useRemoteAgentProfilesStore = create<Record<string, RemoteAgentProfiles | undefined>>(() => ({}))

/**
 * The last read or command per host. They run one after another, because a read that overlaps a command could
 * overwrite its result with stale profiles.
 */
const lastTurns = new PerHost<Promise<unknown>>((_turn, hostId) =>
  useRemoteAgentProfilesStore.setState({ [hostId]: undefined }),
)
/**
 * The connection, by its number, for which loading the profiles of each host is already queued. Prevents
 * queuing the same load twice.
 */
const pendingLoads = new PerHost<number>()

/**
 * Returns the profiles of a paired host. Undefined while the host is offline, and after a reconnect until
 * they are read again.
 */
export function useRemoteAgentProfiles(hostId: string | undefined): RemoteAgentProfiles | undefined {
  const generation = useOnlineGeneration(hostId)
  const entry = useRemoteAgentProfilesStore((entries) => (hostId ? entries[hostId] : undefined))
  const news = useSettingsNewsStore((all) => (hostId ? all[hostId] : undefined))
  useEffect(() => {
    if (hostId && generation !== undefined) loadRemoteAgentProfiles(hostId, generation)
  }, [hostId, generation, news])
  return entry?.generation === generation ? entry : undefined
}

export function loadRemoteAgentProfiles(hostId: string, generation: number): void {
  if (!isHostGenerationCurrent(hostId, generation) || pendingLoads.get(hostId) === generation) return
  pendingLoads.set(hostId, generation)
  void inTurn(hostId, async () => {
    // Changes that are made from now on may be missing in this read. So allow the next request to queue
    // another read.
    if (pendingLoads.get(hostId) === generation) pendingLoads.end(hostId)
    try {
      remember(hostId, { generation, profiles: await withClient(hostId, (client) => client.agentProfiles()) })
    } catch (error) {
      remember(hostId, {
        generation,
        error,
        profiles: useRemoteAgentProfilesStore.getState()[hostId]?.profiles,
      })
    }
  })
}

export function commandRemoteAgentProfiles(
  hostId: string,
  command: AgentProfileCommand,
): Promise<AgentProfilesAnswer> {
  const generation = connectionGeneration(hostId)
  const assertCurrent = () => {
    if (!isHostGenerationCurrent(hostId, generation))
      throw new Error(t('The connection to this machine changed. Try again.'))
  }
  return inTurn(hostId, async () => {
    assertCurrent()
    const answer = await withClient(hostId, (client) => {
      assertCurrent()
      return client.commandAgentProfiles(command)
    })
    remember(hostId, { generation, profiles: answer.profiles })
    return answer
  })
}

function remember(hostId: string, entry: RemoteAgentProfiles): void {
  if (isHostGenerationCurrent(hostId, entry.generation))
    useRemoteAgentProfilesStore.setState({ [hostId]: entry })
}

function inTurn<Result>(hostId: string, work: () => Promise<Result>): Promise<Result> {
  const turn = (lastTurns.get(hostId) ?? Promise.resolve()).then(work)
  lastTurns.set(hostId, Promise.allSettled([turn]))
  return turn
}
