import { cursorInstallCommand } from '../../../composer/providers/cursor/cursorPackages.ts'
import { getProviderManifest } from '../../../agents/providerManifest.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { normalizeProviderKind, type ProviderKind } from '../../../contracts/records/agents/providerKind.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { ANTIGRAVITY_RUNTIME_SLOTS, antigravityInstallCommand } from './antigravitySlots.ts'
import { CURSOR_RUNTIME_SLOTS } from './cursorSlots.ts'
import { installCommandOf, opencodeInstallCommand } from './installCommands.ts'
import { INSTALLER_ADDRESSES } from './installerAddresses.ts'
import {
  type AgentRuntimeSlots,
  type InstallCommand,
  type InstallOption,
  slotInstallOptions,
} from './runtimeSlots.ts'

/** An agent that the client can install. This is data only: the settings panels are in `agentPanels.ts`. */
export type AgentCatalogEntry = {
  id: ProviderKind
  description: Message
  docsUrl?: string
  installCommand: InstallCommand
  /**
   * The ids of this agent in the agent registry. The list of registry agents hides those with
   * `nativeSupport`, because the built-in agent replaces them, unless the user installed them from there.
   */
  acpRegistryAliases?: readonly { id: string; nativeSupport?: boolean }[]
  /**
   * The registry agent that connects this agent's program to the host, if the program itself doesn't speak
   * the Agent Client Protocol. The host installs it after the program.
   */
  adapterId?: string
  /**
   * Whether the agent's own panel shows the sign-in controls, so that the page around it doesn't add them.
   */
  ownsAuthUi?: boolean
  /**
   * Whether the agent's panel itself lists the places where the agent is installed, such as WSL
   * distributions.
   */
  ownsInstallRows?: boolean
  runtimeSlots?: AgentRuntimeSlots
  /** Whether the account must be requested from the host, because the agent's status doesn't include it. */
  resolvesAccount?: boolean
}

const scripts = INSTALLER_ADDRESSES
const native = (id: string) => ({ id, nativeSupport: true })

export const AGENT_CATALOG: readonly AgentCatalogEntry[] = [
  {
    id: 'deepseek',
    description: msg("DeepSeek's coding agent."),
    docsUrl: 'https://api-docs.deepseek.com',
    installCommand: installCommandOf({
      npm: '@deepseek-ai/dsh@latest',
      // DeepSeek may publish a new version before the packages that it depends on, so an install can fail for
      // a while.
      npmFailure:
        'If npm found no matching version, the package of DeepSeek is incomplete. Only its maker can mend that: try again another day.',
    }),
  },
  {
    id: 'codex',
    description: msg("OpenAI's coding agent, with a ChatGPT plan or an API key."),
    docsUrl: 'https://developers.openai.com/codex',
    installCommand: installCommandOf({
      scripts: scripts.codex,
      shell: 'sh',
      brew: '--cask codex',
      npm: '@openai/codex',
    }),
    acpRegistryAliases: [{ id: 'codex-acp' }],
    adapterId: 'codex-acp',
  },
  {
    id: 'claude',
    description: msg("Anthropic's coding agent, with a Claude plan or an API key."),
    docsUrl: 'https://code.claude.com/docs/en/overview',
    installCommand: installCommandOf({
      scripts: scripts.claude,
      brew: '--cask claude-code',
      winget: 'Anthropic.ClaudeCode',
      npm: '@anthropic-ai/claude-code',
    }),
    acpRegistryAliases: [{ id: 'claude-acp' }],
    adapterId: 'claude-acp',
  },
  {
    id: 'opencode',
    description: msg('An open agent for models from many providers.'),
    docsUrl: 'https://opencode.ai/docs',
    installCommand: opencodeInstallCommand,
    acpRegistryAliases: [{ id: 'opencode' }],
    ownsAuthUi: true,
  },
  {
    id: 'pi',
    description: msg('A small agent that you extend yourself.'),
    docsUrl: 'https://pi.dev',
    installCommand: installCommandOf({
      scripts: scripts.pi,
      shell: 'sh',
      npm: '@earendil-works/pi-coding-agent',
    }),
    acpRegistryAliases: [{ id: 'pi-acp' }],
    adapterId: 'pi-acp',
  },
  {
    id: 'grok',
    description: msg("xAI's coding agent."),
    docsUrl: 'https://docs.x.ai',
    installCommand: installCommandOf({ scripts: scripts.grok }, 'Grok Build'),
    acpRegistryAliases: [{ id: 'grok-build' }],
  },
  {
    id: 'kimi',
    description: msg("Moonshot's coding agent."),
    docsUrl: 'https://www.kimi.com/code',
    installCommand: installCommandOf({ scripts: scripts.kimi, npm: '@moonshot-ai/kimi-code' }, 'Kimi Code'),
  },
  {
    id: 'muse',
    description: msg('The Muse Code agent.'),
    installCommand: installCommandOf({ scripts: scripts.muse }, 'Muse Code'),
  },
  {
    id: 'factory',
    description: msg("Droid, Factory's coding agent."),
    docsUrl: 'https://docs.factory.ai',
    installCommand: installCommandOf({ scripts: scripts.factory, shell: 'sh', npm: 'droid' }),
    acpRegistryAliases: [native('factory-droid')],
  },
  {
    id: 'antigravity',
    description: msg("The agent from Google's Antigravity."),
    docsUrl: 'https://antigravity.google/docs',
    installCommand: antigravityInstallCommand,
    acpRegistryAliases: [native('antigravity-acp')],
    runtimeSlots: ANTIGRAVITY_RUNTIME_SLOTS,
    resolvesAccount: true,
  },
  {
    id: 'commandcode',
    description: msg('An agent that learns how you write code.'),
    docsUrl: 'https://commandcode.ai/docs',
    installCommand: installCommandOf(
      {
        npm: 'command-code@latest',
        afterNpm:
          'prefix="$(npm config get prefix)" && mkdir -p "$HOME/.local/bin" && ln -sf "$prefix/bin/command-code" "$HOME/.local/bin/command-code"',
      },
      'Command Code',
    ),
  },
  {
    id: 'cursor',
    description: msg("Cursor's agent, outside its editor."),
    docsUrl: 'https://cursor.com/docs/cli',
    installCommand: (project) => cursorInstallCommand('acp', project),
    acpRegistryAliases: [native('cursor')],
    ownsAuthUi: true,
    ownsInstallRows: true,
    runtimeSlots: CURSOR_RUNTIME_SLOTS,
  },
  {
    id: 'gemini',
    description: msg("Google's open coding agent."),
    docsUrl: 'https://github.com/google-gemini/gemini-cli',
    installCommand: installCommandOf({ npm: '@google/gemini-cli', brew: 'gemini-cli', prefer: 'npm' }),
    acpRegistryAliases: [native('gemini')],
  },
  {
    id: 'qwen',
    description: msg('An open agent made for the Qwen models.'),
    docsUrl: 'https://github.com/QwenLM/qwen-code',
    installCommand: installCommandOf({
      scripts: scripts.qwen,
      brew: 'qwen-code',
      npm: '@qwen-code/qwen-code@latest',
    }),
  },
  {
    id: 'qoder',
    description: msg("Qoder's agent, outside its editor."),
    docsUrl: 'https://docs.qoder.com',
    installCommand: installCommandOf({ scripts: scripts.qoder, npm: '@qoder-ai/qodercli@latest' }),
    acpRegistryAliases: [native('qoder')],
  },
  {
    id: 'devin',
    description: msg("Cognition's agent, on your own machine."),
    docsUrl: 'https://docs.devin.ai',
    installCommand: installCommandOf({
      scripts: scripts.devin,
      brew: '--cask devin-cli',
      winget: '--id CognitionAI.DevinCLI',
    }),
  },
  {
    id: 'copilot',
    description: msg("GitHub's coding agent, with a Copilot plan."),
    docsUrl: 'https://docs.github.com/copilot/concepts/agents/about-copilot-cli',
    installCommand: installCommandOf({
      scripts: scripts.copilot,
      brew: '--cask copilot-cli',
      winget: 'GitHub.Copilot',
      npm: '@github/copilot',
    }),
    acpRegistryAliases: [native('github-copilot'), native('github-copilot-cli')],
  },
  {
    id: 'fx',
    description: msg('A small agent for macOS and Linux. On Windows it runs in WSL.'),
    installCommand: installCommandOf({ scripts: scripts.fx }),
    ownsAuthUi: true,
  },
]

/** Returns the catalog entry of an agent kind. A profile shares the entry of its agent. */
export function findCatalogEntry(kind: string): AgentCatalogEntry | undefined {
  return AGENT_CATALOG.find(({ id }) => id === normalizeProviderKind(kind))
}

export function catalogLabel({ id }: AgentCatalogEntry): string {
  const label = getProviderManifest(id)?.label
  return label ? t(label) : id
}

export const RUNTIME_SLOTS_BY_KIND: Readonly<Record<string, AgentRuntimeSlots>> = Object.fromEntries(
  AGENT_CATALOG.flatMap(({ id, runtimeSlots }) => (runtimeSlots ? [[id, runtimeSlots]] : [])),
)

/**
 * Lists the ways to install the agent or its missing parts, the preferred one first. Omits those without a
 * command for this system.
 */
export function catalogInstallOptions(
  entry: AgentCatalogEntry,
  status: AgentStatus | undefined,
  project: Parameters<InstallCommand>[0],
): InstallOption[] {
  const { id, installCommand, runtimeSlots } = entry
  const adapterId = status?.requiredRegistryAgentId
  if (adapterId) return [{ id: 'adapter', installLabel: msg('Install adapter'), registryAgentId: adapterId }]
  const whole = status?.installed ? [] : [{ id, installLabel: msg('Install'), installCommand }]
  const options: InstallOption[] = runtimeSlots ? slotInstallOptions(runtimeSlots, status) : whole
  return options.filter((option) => !option.installCommand || option.installCommand(project) !== undefined)
}
