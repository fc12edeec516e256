import { methods } from '@agentclientprotocol/sdk/unstable'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { procedure, type Procedure } from '../http/procedure.ts'
import { changeNativeSetup, readNativeSetup } from '../mcp/nativeServers.ts'
import { credentialsScope } from './acpRegistry/registryAgents.ts'
import { agentErrorMessage } from './agentErrorMessage.ts'
import { startAgentProcess, type AgentProcess } from './agentProcess.ts'
import { ownPlace } from '../trust/trustedPlace.ts'
import type { AgentRegistry } from './agentRegistry.ts'
import { createOwnProcedures } from './own/ownProcedures.ts'

/** Procedures for refreshing the list of agents, and for signing in and out through the protocol. */
export function createAgentProcedures(host: HostContext, agents: AgentRegistry): Procedure[] {
  const { appVersion, dataDir, secrets } = host
  async function withAgent(
    kind: string,
    signal: AbortSignal,
    work: (agent: AgentProcess) => Promise<unknown>,
  ): Promise<void> {
    const definition = agents.require(kind)
    const options = {
      definition,
      cwd: ownPlace(dataDir),
      appVersion,
      signal,
      capabilities: {},
      handlers: () => undefined,
    }
    let agent: AgentProcess | undefined
    try {
      agent = await startAgentProcess(options)
      await work(agent)
    } catch (error) {
      const reason = agentErrorMessage(agent ? await agent.explain(error) : error)
      throw new HostError(502, 'agent_refused', reason ?? `${definition.label} refused.`)
    } finally {
      await agent?.stop()
    }
  }

  /**
   * Checks the agent again after the user has signed in or out. First stores the `expected` state, because
   * some agents don't report whether the user is signed in.
   */
  async function lookAgain(kind: string, expected: 'authenticated' | 'missing'): Promise<void> {
    agents.noteSignIn(kind, expected)
    agents.noteOtherAccount()
    await agents.refresh([kind])
  }

  return [
    ...createOwnProcedures(host, agents),
    procedure('getAgentStatuses', () => {
      const { windows, wsl, detecting } = agents.report()
      // While the host is still probing agents, `fromCache: false` makes the window wait for the new
      // statuses, which the host sends as events.
      return { windows, wsl, fromCache: !detecting }
    }),
    procedure('refreshAgentStatuses', async ({ scope }) => {
      await agents.refresh(scope?.agentKinds ?? 'all')
      const { windows, wsl } = agents.report()
      return { windows, wsl, fromCache: false }
    }),
    // Agents in a terminal report their state by themselves, or through a plugin that the host passes to them
    // at each start. So there is nothing to install.
    procedure('getAgentHookPluginStatuses', ({ agentKind, envs }) =>
      envs.map((env) => ({
        agentKind,
        env,
        supported: false,
        installed: false,
        bundledVersion: '',
        canUninstall: false,
      })),
    ),
    procedure('getNativeMcpSetup', ({ agentKind }) => readNativeSetup(host, agents.find(agentKind))),
    procedure('applyNativeMcpSetup', ({ agentKind, ...wanted }, { signal }) =>
      changeNativeSetup(host, agents.find(agentKind), wanted, signal),
    ),
    procedure('authenticateAcpAgent', async ({ agentKind, methodId }, { signal }) => {
      await withAgent(agentKind, signal, ({ agent }) =>
        agent.request(methods.agent.authenticate, { methodId }),
      )
      await lookAgain(agentKind, 'authenticated')
    }),
    procedure('logoutAcpAgent', async ({ agentKind }, { signal }) => {
      const scope = credentialsScope(agentKind)
      const hasCredentials = Object.keys(secrets.read(scope)).length > 0
      await withAgent(agentKind, signal, async ({ agent, about }) => {
        if (about.agentCapabilities?.auth?.logout) await agent.request(methods.agent.logout, {})
        else if (!hasCredentials) throw new Error('This agent can only be signed out in its own program.')
      })
      secrets.replace(scope, {})
      await lookAgain(agentKind, 'missing')
    }),
  ]
}
