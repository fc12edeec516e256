import type { ProcedurePayload } from '../../../renderer/contracts/procedures/catalogue.ts'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import { procedure, type Procedure } from '../../http/procedure.ts'
import type { AgentRegistry } from '../agentRegistry.ts'
import { AGENTS, type AgentDefinition } from '../agentTable.ts'
import type { AgentInstaller, Installable } from './agentInstaller.ts'
import { latestVersion } from './npm.ts'
import { readOwnCopies } from './ownCopies.ts'

const INSTALLABLE = AGENTS.filter((agent: AgentDefinition): agent is Installable => agent.npm !== undefined)

/** Only what the table names is asked for or installed, whatever package a client has in mind. */
const installable = (agentKind: string) =>
  INSTALLABLE.find(({ kind }) => `${agentKind}:`.startsWith(`${kind}:`))

export function createInstallProcedures(
  host: HostContext,
  agents: AgentRegistry,
  installer: AgentInstaller,
): Procedure[] {
  async function install(definition: Installable): Promise<void> {
    await installer.install(definition)
    await agents.refresh([definition.kind])
  }

  async function installById({ agentId, target }: ProcedurePayload<'installAcpRegistryAgent'>) {
    const definition = INSTALLABLE.find(({ registryId }) => registryId === agentId)
    if (!definition) throw new HostError(404, 'agent_not_found', `This host cannot install "${agentId}".`)
    if (target?.kind === 'wsl')
      throw new HostError(422, 'unsupported', 'This host cannot install agents in WSL.')
    await install(definition)
    const copies = readOwnCopies(host)
    const installed = INSTALLABLE.flatMap(({ kind, label, registryId }) => {
      const copy = copies[kind]
      if (!copy || !registryId) return []
      const { version, installedAt } = copy
      return [
        {
          id: registryId,
          name: label,
          version,
          installedAt,
          adapterKind: kind,
          installKind: 'first-class' as const,
        },
      ]
    })
    return { installed }
  }

  return [
    procedure('installAcpRegistryAgent', installById),
    procedure('updateAcpRegistryAgent', installById),
    procedure('getLatestAgentVersion', async ({ agentKind, npmPackage }, { signal }) => {
      const name = installable(agentKind)?.npm
      if (!name || (npmPackage && npmPackage.name !== name)) return { source: 'unknown' as const }
      return { version: await latestVersion(name, { folder: host.dataDir, signal }), source: 'npm' as const }
    }),
    procedure('updateAgentBinary', async ({ agentKind, envKind }) => {
      const definition = installable(agentKind)
      if (!definition || envKind === 'wsl') return { ok: false, strategy: 'unsupported' as const }
      try {
        await install(definition)
        return { ok: true }
      } catch (error) {
        if (error instanceof HostError) return { ok: false, output: error.message }
        throw error
      }
    }),
  ]
}
