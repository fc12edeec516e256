import type { ProviderKind } from '../../../contracts/records/agents/providerKind.ts'

export type InstallerAddresses = { sh?: string; ps1?: string; cmd?: string }

/**
 * The vendors' install scripts. They run in a shell, so add only addresses that the vendor's own package
 * documents. Agents without one are installed by package managers only.
 */
export const INSTALLER_ADDRESSES: Partial<Record<ProviderKind, InstallerAddresses>> = {
  codex: { sh: 'https://chatgpt.com/codex/install.sh', ps1: 'https://chatgpt.com/codex/install.ps1' },
  copilot: { sh: 'https://gh.io/copilot-install' },
  kimi: {
    sh: 'https://code.kimi.com/kimi-code/install.sh',
    ps1: 'https://code.kimi.com/kimi-code/install.ps1',
  },
  pi: { sh: 'https://pi.dev/install.sh' },
}
