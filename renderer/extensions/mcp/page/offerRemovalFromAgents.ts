/*
 * Checks the setup of each installed agent in turn and shows a separate notice for every one that
 * still lists the deleted server's name. Agents without that name get no notice, and nothing is
 * removed until the user presses the button in one. If reading a setup fails, the promise rejects
 * and the remaining agents aren't checked.
 */
import { NATIVE_ENVIRONMENT } from '../../../contracts/records/agents/agentEnvironment.ts'
import { useAgentDiscoveryStore } from '../../../agents/statuses/useAgentDiscoveryStore.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { callHost } from '../../../runtime/bridge.ts'

const READING_MS = 20_000

/**
 * Offers to remove a deleted server from the agents' own configurations, too. Otherwise they keep using it,
 * including its keys.
 */
export async function offerRemovalFromAgents(name: string): Promise<void> {
  const { agentStatuses } = useAgentDiscoveryStore.getState()
  for (const { kind: agentKind, label } of agentStatuses.filter(({ installed }) => installed)) {
    const agent = { agentKind, env: NATIVE_ENVIRONMENT }
    const { installedNames } = await callHost('getNativeMcpSetup', agent)
    if (!installedNames.includes(name)) continue
    const remove = async () => {
      // Read the setup again when the button is pressed, because the configuration may have
      // changed since the notice appeared. The removal is sent with this fresh revision.
      const { revision } = await callHost('getNativeMcpSetup', agent)
      if (revision)
        await callHost('applyNativeMcpSetup', { ...agent, revision, installIds: [], removeNames: [name] })
    }
    toast.info(t('{name} is still in the configuration of {agent}.', { name, agent: label }), {
      timeout: READING_MS,
      actionProps: { children: t('Remove it there too'), onPress: () => void remove().catch(showFailure) },
    })
  }
}
