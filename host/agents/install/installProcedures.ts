import type { ProcedurePayload } from '../../../renderer/contracts/procedures/catalogue.ts'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import { procedure, type Procedure, type ProcedureCall } from '../../http/procedure.ts'
import { credentialsScope, readRegistryAgents, registryAgentKind } from '../acpRegistry/registryAgents.ts'
import { readRegistryIndex } from '../acpRegistry/registryIndex.ts'
import type { AgentRegistry } from '../agentRegistry.ts'
import type { AgentInstaller, Installable } from './agentInstaller.ts'
import { installable, INSTALLABLE, listInstalled, noteInstalled } from './installAgent.ts'
import { latestVersion } from './npm.ts'

const rowOf = (agentId: string) => INSTALLABLE.find(({ registryId }) => registryId === agentId)

export function createInstallProcedures(
  host: HostContext,
  agents: AgentRegistry,
  installer: AgentInstaller,
): Procedure[] {
  const registryIdOf = (kind: string) =>
    [...readRegistryAgents(host).keys()].find((id) => registryAgentKind(id) === kind)
  const findListed = async (agentId: string, signal: AbortSignal) =>
    (await readRegistryIndex(host, signal)).agents.find(({ id }) => id === agentId)

  const installRow = (definition: Installable) =>
    agents.whileInstalling(definition.kind, async () => {
      await installer.install(definition)
      return noteInstalled(host, agents, definition.kind)
    })

  async function installById(
    { agentId, target }: ProcedurePayload<'installAcpRegistryAgent'>,
    { signal }: ProcedureCall,
  ) {
    if (target?.kind === 'wsl')
      throw new HostError(422, 'unsupported', 'This host cannot install agents in WSL.')
    const row = rowOf(agentId)
    if (row) return installRow(row)
    const listed = await findListed(agentId, signal)
    if (!listed) throw new HostError(404, 'agent_not_found', `The agent registry does not list "${agentId}".`)
    const kind = registryAgentKind(agentId)
    return agents.whileInstalling(kind, async () => {
      await installer.installListed(listed)
      return noteInstalled(host, agents, kind)
    })
  }

  return [
    procedure('listAcpRegistry', (_payload, { signal }) => readRegistryIndex(host, signal)),
    procedure('installAcpRegistryAgent', installById),
    procedure('updateAcpRegistryAgent', installById),
    procedure('removeAcpRegistryAgent', async ({ agentId }) => {
      const kind = listInstalled(host).find(({ id }) => id === agentId)?.adapterKind
      if (!kind)
        throw new HostError(
          404,
          'agent_not_found',
          `Quorvane did not install "${agentId}", so it won't remove it.`,
        )
      host.secrets.requireReadable()
      const row = rowOf(agentId)
      await (row ? installer.remove(row) : installer.removeListed(agentId))
      host.secrets.replace(credentialsScope(kind), {})
      return noteInstalled(host, agents, kind)
    }),
    procedure('setAcpRegistryAgentAuth', async ({ agentId, environment }) => {
      const kind = registryAgentKind(agentId)
      const { label } = agents.require(kind)
      const methods = agents.report().windows.find((status) => status.kind === kind)?.authMethods ?? []
      // Variables that the agent doesn't ask for could change which program runs, so refuse them.
      const taken = methods.flatMap((method) =>
        method.type === 'env_var' ? method.vars.map(({ name }) => name) : [],
      )
      const foreign = Object.keys(environment).find((name) => !taken.includes(name))
      if (foreign) throw new HostError(400, 'invalid_request', `${label} does not ask for ${foreign}.`)
      if (Object.values(environment).some((value) => value.includes('\0')))
        throw new HostError(
          400,
          'invalid_request',
          "A value contains a character that isn't allowed in variables.",
        )
      host.secrets.requireReadable()
      const scope = credentialsScope(kind)
      const stored = Object.entries({ ...host.secrets.read(scope), ...environment }).filter(
        ([, value]) => value !== '',
      )
      host.secrets.replace(scope, Object.fromEntries(stored))
      agents.noteSignIn(kind, stored.length > 0 ? 'authenticated' : 'missing')
      return noteInstalled(host, agents, kind)
    }),
    procedure('getLatestAgentVersion', async ({ agentKind, npmPackage }, { signal }) => {
      const agentId = registryIdOf(agentKind)
      if (agentId) return { version: (await findListed(agentId, signal))?.version }
      const name = installable(agentKind)?.npm
      if (!name || (npmPackage && npmPackage.name !== name)) return { source: 'unknown' as const }
      try {
        return {
          version: await latestVersion(name, { folder: host.dataDir, signal }),
          source: 'npm' as const,
        }
      } catch (error) {
        // Don't report the error, for instance a missing network. Clients check many agents for updates in
        // the background, and just have no update to offer then.
        if (error instanceof HostError) return { source: 'unknown' as const }
        throw error
      }
    }),
    procedure('updateAgentBinary', async ({ agentKind, envKind }, call) => {
      const [agentId, row] = [registryIdOf(agentKind), installable(agentKind)]
      const update = agentId ? () => installById({ agentId }, call) : row && (() => installRow(row))
      if (!update || envKind === 'wsl') return { ok: false, strategy: 'unsupported' as const }
      try {
        await update()
        return { ok: true }
      } catch (error) {
        if (error instanceof HostError) return { ok: false, output: error.message }
        throw error
      }
    }),
  ]
}
