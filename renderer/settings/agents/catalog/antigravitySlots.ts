/*
 * Describes Antigravity as two programs, a CLI installed by a command and an ACP part that the
 * host installs from the agent registry. They count as one agent, so `slotInstallOptions` returns
 * the bundle alone if both are missing.
 */
import { msg } from '../../../frame/text/t.ts'
import { installCommandOf } from './installCommands.ts'
import { INSTALLER_ADDRESSES } from './installerAddresses.ts'
import type { AgentRuntimeSlots } from './runtimeSlots.ts'

export const antigravityInstallCommand = installCommandOf(
  { scripts: INSTALLER_ADDRESSES.antigravity },
  'Antigravity',
)

/**
 * Shared by the CLI slot and the bundle, which each add their own `id`.
 */
const cli = { installLabel: msg('Install CLI'), installCommand: antigravityInstallCommand }

export const ANTIGRAVITY_RUNTIME_SLOTS: AgentRuntimeSlots = {
  unifiedAgent: true,
  separateEnvironmentRows: true,
  accountRuntimeId: 'cli',
  runtimes: [
    {
      ...cli,
      id: 'cli',
      badge: 'CLI',
      installedTag: msg('CLI installed'),
      notInstalledTag: msg('CLI not installed'),
    },
    {
      id: 'acp',
      badge: 'ACP',
      installedTag: msg('ACP installed'),
      notInstalledTag: msg('ACP not installed'),
      installLabel: msg('Install ACP'),
      registryAgentId: 'antigravity-acp',
    },
  ],
  bundle: { ...cli, id: 'both', commandRuntimeId: 'cli', registryAgentId: 'antigravity-acp' },
}
