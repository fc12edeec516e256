import { methods } from '@agentclientprotocol/sdk/unstable'
import type { HostContext } from '../hostContext.ts'
import { procedure, type Procedure } from '../http/procedure.ts'
import { startAgentProcess, type AgentProcess } from './agentProcess.ts'
import type { AgentRegistry } from './agentRegistry.ts'

/** Looking for agents again, and signing in and out of those that do it by themselves. */
export function createAgentProcedures(
  { appVersion, dataDir }: HostContext,
  agents: AgentRegistry,
): Procedure[] {
  async function withAgent(kind: string, work: (agent: AgentProcess) => Promise<unknown>): Promise<void> {
    const definition = agents.require(kind)
    const options = { definition, cwd: dataDir, appVersion, capabilities: {}, handlers: () => undefined }
    const agent = await startAgentProcess(options)
    try {
      await work(agent)
    } finally {
      await agent.stop()
    }
    await agents.refresh([definition.kind])
  }

  return [
    procedure('getAgentStatuses', () => {
      const { windows, wsl, detecting } = agents.report()
      // While the host still looks, the window waits for the events that follow.
      return { windows, wsl, fromCache: !detecting }
    }),
    procedure('refreshAgentStatuses', async ({ scope }) => {
      await agents.refresh(scope?.agentKinds ?? 'all')
      const { windows, wsl } = agents.report()
      return { windows, wsl, fromCache: false }
    }),
    // This host brings no hook plugins.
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
    procedure('authenticateAcpAgent', ({ agentKind, methodId }) =>
      withAgent(agentKind, ({ agent }) => agent.request(methods.agent.authenticate, { methodId })),
    ),
    procedure('logoutAcpAgent', ({ agentKind }) =>
      withAgent(agentKind, ({ agent }) => agent.request(methods.agent.logout, {})),
    ),
  ]
}
