import { homedir } from 'node:os'
import { join } from 'node:path'
import type { HostContext } from '../../hostContext.ts'
import { HostError, notFound } from '../../http/hostError.ts'
import { procedure, type Procedure } from '../../http/procedure.ts'
import type { AgentRegistry } from '../agentRegistry.ts'
import { latestVersion } from '../install/npm.ts'
import { readCodexDefaults } from './codexDefaults.ts'
import { listOpencodePlugins, removeOpencodePlugin, splitTarget } from './opencodePlugins.ts'
import { runAgentCommand } from './runAgentCommand.ts'

const VERSION = /^\d+\.\d+\.\d+/

/** Procedures for what agents store themselves: their configuration, their sign-ins and their plugins. */
export function createOwnProcedures({ dataDir }: HostContext, agents: AgentRegistry): Procedure[] {
  function requireOpencode(agentKind: string, target: string) {
    if (agentKind !== 'opencode') throw notFound("This host can't manage this for the agent.")
    // The agent's command would take a name such as `--all` for an option.
    if (/^-|\s/.test(target)) throw new HostError(400, 'invalid_request', `"${target}" is not a valid name.`)
    return agents.require(agentKind)
  }

  return [
    procedure('getAgentConfigDefaults', async ({ agentKind }) => {
      const isCodex = agentKind === 'codex' || agentKind.startsWith('codex:')
      if (!isCodex) throw notFound("This host can't read the configuration of this agent.")
      const agent = agents.find(agentKind)
      // This profile isn't available. Don't return the user's own configuration instead, because a profile
      // has another account.
      if (!agent && agentKind !== 'codex') return { defaults: {} }
      const home = agent?.home?.path
      return {
        defaults: await readCodexDefaults(home ?? process.env.CODEX_HOME ?? join(homedir(), '.codex')),
      }
    }),
    procedure('manageAgentCredentials', async ({ agentKind, credentialId }, { signal }) => {
      await runAgentCommand(
        requireOpencode(agentKind, credentialId),
        ['auth', 'logout', credentialId],
        signal,
      )
      agents.noteOtherAccount()
      return {}
    }),
    procedure('manageAgentPlugins', async (request, { signal }) => {
      const { agentKind, action } = request
      const opencode = requireOpencode(agentKind, 'target' in request ? request.target : '')
      const newest = (target: string) => latestVersion(splitTarget(target).name, { folder: dataDir, signal })
      if (action === 'install')
        await runAgentCommand(opencode, ['plugin', '--global', request.target], signal)
      if (action === 'remove') await removeOpencodePlugin(request.target)
      if (action === 'update') {
        const target = `${splitTarget(request.target).name}@${await newest(request.target)}`
        await runAgentCommand(opencode, ['plugin', '--global', '--force', target], signal)
      }
      const packages = await listOpencodePlugins()
      if (action !== 'check') return { packages }
      return {
        packages: await Promise.all(
          packages.map(async (found) => {
            // OpenCode always uses the newest version of a plugin without a fixed one, so it can't be
            // outdated.
            if (!VERSION.test(found.version ?? '')) return found
            const latest = await newest(found.target).catch(() => undefined)
            return latest ? { ...found, latestVersion: latest, outdated: latest !== found.version } : found
          }),
        ),
      }
    }),
  ]
}
