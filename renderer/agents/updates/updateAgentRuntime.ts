import type { ProviderRuntime } from '../../composer/registries.ts'
import {
  agentEnvironmentKey,
  agentStatusEnvironment,
} from '../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { t } from '../../frame/text/t.ts'
import { dedupeInFlight } from '../../state/conversation/items/dedupeInFlight.ts'
import { callHostByKey } from '../../remote/clients/callHostByKey.ts'
import { runAgentUpdateCommand } from '../runs/runAgentInstallCommand.ts'
import { isVersionNewer } from '../runs/versions.ts'
import { refreshAgentStatusOn } from '../statuses/detectAgents.ts'
import { clearAcpRegistryCache } from './listAcpRegistryCached.ts'

export type RuntimeUpdate = {
  status: AgentStatus
  runtime: ProviderRuntime
  version: string
  hostId: string | undefined
  /** The project on whose machine the update command runs. */
  project: Project | undefined
}
type Channel<Kind> = Extract<ProviderRuntime['channel'], { kind: Kind }>

const OUTPUT_CHARS = 240

/**
 * Updates a runtime (a program that runs an agent). Throws an error with a message for the user. Also throws
 * if the command succeeds, but the version is still the old one.
 */
export async function updateAgentRuntime(
  update: RuntimeUpdate,
  runtimesOf: (status: AgentStatus) => ProviderRuntime[],
): Promise<void> {
  const { status, runtime, version, hostId } = update
  const { channel } = runtime
  if (channel.kind === 'npm-package') await updatePackage(update, channel)
  else if (channel.kind === 'acp-registry') await updateRegistryAgent(update, channel)
  else await updateBinary(update)

  const fresh = await refreshAgentStatusOn(status, hostId)
  if (!fresh) throw new Error(t("The agent was updated, but its status couldn't be refreshed."))
  const found = runtimesOf(fresh).find(({ id, installed }) => id === runtime.id && installed)
  if (!found?.installedVersion || isVersionNewer(version, found.installedVersion))
    throw new Error(t('The update finished, but the old version is still installed.'))
}

async function updateBinary({ status, hostId }: RuntimeUpdate): Promise<void> {
  const { kind: agentKind, envKind = 'posix', envDistro } = status
  const payload = { agentKind, envKind, ...(envDistro && { wslDistro: envDistro }) }
  const { ok, output = '' } = await callHostByKey(hostId, 'updateAgentBinary', payload)
  if (ok) return
  const said = translateKnownMessage(output.trim()).slice(0, OUTPUT_CHARS)
  throw new Error(said || t("The agent couldn't be updated."))
}

async function updateRegistryAgent({ status, hostId }: RuntimeUpdate, { agentId }: Channel<'acp-registry'>) {
  const target = agentStatusEnvironment(status)
  const { installed } = await callHostByKey(hostId, 'updateAcpRegistryAgent', { agentId, target })
  // Paired hosts record installations themselves, so do it only for this window's own host.
  if (!hostId) useSharedSettingsStore.getState().syncAcpRegistryInstalledAgents(installed, [agentId])
  clearAcpRegistryCache()
}

const packageUpdates = new Map<string, Promise<void>>()

/**
 * Runs one update per package. Agents may share a package, and two commands at the same time would corrupt
 * its folder.
 */
function updatePackage(update: RuntimeUpdate, channel: Channel<'npm-package'>): Promise<void> {
  const { status, runtime, version, hostId, project } = update
  const key = [hostId, agentEnvironmentKey(agentStatusEnvironment(status)), channel.query.name].join('\0')
  return dedupeInFlight(packageUpdates, key, async () => {
    if (!project) throw new Error(t('Add a project first: the update needs a folder to run in.'))
    const command = channel.commandForVersion?.(project, version)
    const release = channel.reservePackage ? channel.reservePackage(hostId) : () => undefined
    try {
      if (!release || !command || !(await runAgentUpdateCommand(project, runtime.label, command)))
        throw new Error(t("The package couldn't be updated."))
    } finally {
      release?.()
    }
  })
}
