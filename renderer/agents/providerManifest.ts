import type { AgentProfile } from '../contracts/records/agents/agentProfile.ts'
import {
  readCodexProfileSettings,
  readGeminiProfileSettings,
} from '../contracts/records/agents/agentProfileConfig.ts'
import type { CapabilityOption, ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import { normalizeProviderKind, type ProviderKind } from '../contracts/records/agents/providerKind.ts'
import { type Message, msg, t } from '../frame/text/t.ts'
import type { ModelConfig } from './modelPickerChange.ts'
import { createModelVariantSuffix } from './modelVariantSuffix.ts'

/** What the app knows about an agent without asking a host. */
export type ProviderManifest = Readonly<{
  kind: ProviderKind
  label: Message
  /** Agents with a lower value come first in lists. */
  order: number
  /** The order in which agents are tried for small tasks, such as writing a title. Defaults to `order`. */
  utilityOrder?: number
  /** Whether selecting a model enables its fast mode. Defaults to true. */
  defaultFastEnabled?: boolean
  normalizeModelConfig?: <Config extends ModelConfig>(
    config: Config,
    models: readonly CapabilityOption[],
  ) => Config
  /**
   * Changes how the composer offers the agent's models, for example by replacing separate fast models with a
   * switch.
   */
  projectComposerCapabilities?: (capabilities: ProviderCapabilities) => ProviderCapabilities
  /**
   * Returns the label for the usage limits of a profile that has its own home folder, and therefore its own
   * account.
   */
  profileUsageLabel?: (profile: AgentProfile) => string | undefined
  /** The id under which the agent's usage limits are listed. Defaults to the agent's kind. */
  usageProviderId?: string
  /** The names that older versions stored for the agent's terminal and chat runtimes. */
  legacyTerminalRuntimeLabel?: string
  legacyGuiRuntimeVariant?: string
}>

const grokFastVariant = createModelVariantSuffix('-build-fast')

const manifests: readonly ProviderManifest[] = [
  { kind: 'antigravity', label: msg('Antigravity'), order: 50 },
  {
    kind: 'claude',
    label: msg('Claude'),
    order: 10,
    utilityOrder: 20,
    defaultFastEnabled: false,
    normalizeModelConfig: foldUltracode,
  },
  { kind: 'codex', label: msg('Codex'), order: 20, utilityOrder: 10, profileUsageLabel: codexUsageLabel },
  {
    kind: 'commandcode',
    label: msg('Command Code'),
    order: 60,
    normalizeModelConfig: matchModelIgnoringCase,
  },
  { kind: 'copilot', label: msg('GitHub Copilot'), order: 90 },
  {
    kind: 'cursor',
    label: msg('Cursor'),
    order: 80,
    legacyTerminalRuntimeLabel: 'CLI',
    legacyGuiRuntimeVariant: 'acp',
  },
  { kind: 'deepseek', label: msg('DeepSeek'), order: 49 },
  { kind: 'devin', label: msg('Devin'), order: 48, defaultFastEnabled: false },
  { kind: 'factory', label: msg('Factory'), order: 100 },
  { kind: 'fx', label: msg('FX'), order: 110 },
  { kind: 'gemini', label: msg('Gemini'), order: 30, profileUsageLabel: geminiUsageLabel },
  {
    kind: 'grok',
    label: msg('Grok'),
    order: 40,
    defaultFastEnabled: false,
    normalizeModelConfig: grokFastVariant.normalizeConfig,
    projectComposerCapabilities: grokFastVariant.foldCapabilities,
  },
  { kind: 'kimi', label: msg('Kimi'), order: 45 },
  { kind: 'muse', label: msg('Muse'), order: 47 },
  { kind: 'opencode', label: msg('OpenCode'), order: 70, usageProviderId: 'opencode' },
  { kind: 'pi', label: msg('Pi'), order: 75 },
  { kind: 'qoder', label: msg('Qoder'), order: 37 },
  { kind: 'qwen', label: msg('Qwen'), order: 35 },
]

const byKind: ReadonlyMap<string, ProviderManifest> = new Map(manifests.map((each) => [each.kind, each]))

/** Returns undefined for agents from a registry and for unknown kinds. */
export function getProviderManifest(kind: string): ProviderManifest | undefined {
  return byKind.get(normalizeProviderKind(kind))
}

export function listProviderManifests(): ProviderManifest[] {
  return manifests.toSorted((a, b) => a.order - b.order)
}

/** Unknown agents come last. */
export function getProviderOrder(kind: string): number {
  return getProviderManifest(kind)?.order ?? Number.MAX_SAFE_INTEGER
}

export function getProviderUtilityOrder(kind: string): number {
  const manifest = getProviderManifest(kind)
  return manifest?.utilityOrder ?? manifest?.order ?? Number.MAX_SAFE_INTEGER
}

export function isFastDefaultEnabled(kind: string): boolean {
  return getProviderManifest(kind)?.defaultFastEnabled ?? true
}

/** Converts an agent's own names of models and settings to the ones that the app uses. */
export function normalizeProviderModelConfig<Config extends ModelConfig>(
  kind: string,
  config: Config,
  models: readonly CapabilityOption[],
): Config {
  return getProviderManifest(kind)?.normalizeModelConfig?.(config, models) ?? config
}

export function normalizeProviderModelId(
  kind: string,
  model: string,
  models: readonly CapabilityOption[],
): string {
  return normalizeProviderModelConfig(kind, { model }, models).model
}

function codexUsageLabel({ id, displayName, config }: AgentProfile): string | undefined {
  return (
    readCodexProfileSettings(config).homeDir &&
    t('{provider} · {profile}', { provider: 'Codex', profile: displayName || id })
  )
}

function geminiUsageLabel({ id, displayName, config }: AgentProfile): string | undefined {
  return readGeminiProfileSettings(config).homeDir && t('Gemini · {profile}', { profile: displayName || id })
}

/** Replaces the effort "ultracode" by what it stands for: extra high effort with workflows. */
function foldUltracode<Config extends ModelConfig>(config: Config): Config {
  if (config.effort !== 'ultracode') return config
  return { ...config, effort: 'xHigh', workflows: config.workflows ?? true }
}

function matchModelIgnoringCase<Config extends ModelConfig>(
  config: Config,
  models: readonly CapabilityOption[],
): Config {
  const wanted = config.model?.toLowerCase()
  if (!wanted || models.some(({ id }) => id === config.model)) return config
  const match = models.find(({ id }) => id.toLowerCase() === wanted)
  return match ? { ...config, model: match.id } : config
}
