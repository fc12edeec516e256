import type { ProviderKind } from '../../../contracts/records/agents/providerKind.ts'

export type InstallerAddresses = { sh?: string; ps1?: string; cmd?: string }

/**
 * The makers' install scripts. They are run in a shell, so an address stands here only when the makers' own package
 * names it. Without one an agent is installed by its package managers alone.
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
