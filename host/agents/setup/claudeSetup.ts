import type { ProfileEnvironment } from '../../../renderer/contracts/records/agents/agentProfile.ts'
import {
  parseClaudeProfileConfig,
  type ClaudeProfileConfig,
  type LocalModelRoute,
} from '../../../renderer/contracts/records/agents/agentProfileConfig.ts'
import type { ProviderCapabilities } from '../../../renderer/contracts/records/agents/capabilities.ts'
import { CLAUDE_CONTEXT_WINDOWS } from '../../../renderer/contracts/records/agents/contextWindows.ts'
import { CLAUDE_MESSAGES } from '../modelTrouble.ts'
import {
  chosenContextTokens,
  offerContextWindows,
  offerOnly,
  type AgentSetup,
  type Chosen,
} from './agentSetup.ts'
import { hasClaudeOtherService, selectsClaudeCloud } from './hasOtherService.ts'
import { resolveFromHome } from './homeFolder.ts'

export function claudeSetup(chosen: Chosen): AgentSetup {
  const profile = chosen.profile && parseClaudeProfileConfig(chosen.profile.config)
  const { local, models } = profile ?? {}
  const home = profile && { path: resolveFromHome(profile.configDir) }
  const tokens = local ? local.contextLength : chosenContextTokens(chosen, CLAUDE_CONTEXT_WINDOWS)
  const alias = models?.find(({ id }) => id === chosen.config?.model)
  const { chromeIntegration } = chosen.settings
  const chrome = chromeIntegration === false ? 'no-chrome' : 'chrome'
  return {
    home,
    hasLocalModel: local !== undefined || hasClaudeOtherService(home, chosen.profile?.environment),
    env: {
      ...(home && { CLAUDE_CONFIG_DIR: home.path }),
      ...(tokens && { CLAUDE_CODE_AUTO_COMPACT_WINDOW: String(tokens) }),
      ...(alias && modelVariables(alias.id)),
      ...(local && routeVariables(local)),
    },
    // Claude needs at least a dummy key. Otherwise, it would send the other service the sign-in from its
    // configuration folder.
    ...(lacksKey(chosen.profile?.environment) && { secretEnv: { ANTHROPIC_AUTH_TOKEN: 'none' } }),
    sessionMeta: {
      claudeCode: {
        emitRawSDKMessages: CLAUDE_MESSAGES.wanted,
        // If the user has never changed this setting, Claude's own applies.
        ...(chromeIntegration !== undefined && { options: { extraArgs: { [chrome]: null } } }),
      },
    },
    ...(chromeIntegration !== undefined && { interactiveArgs: [`--${chrome}`] }),
    offer: (told) =>
      local
        ? offerOnly(told, local.model, local.baseModel)
        : offerContextWindows(profile ? offerAliases(told, profile) : told, chosen, CLAUDE_CONTEXT_WINDOWS),
  }
}

const KEYS = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN']

/** Whether the user has applied a preset for another service, but entered no key for it. */
const lacksKey = (environment: ProfileEnvironment = {}) =>
  Boolean(environment.ANTHROPIC_BASE_URL?.value) && KEYS.every((name) => environment[name]?.value === '')

/**
 * Claude's list has room for only one additional model, so each thread's process gets the one that its thread
 * uses.
 */
const modelVariables = (model: string) => ({ ANTHROPIC_CUSTOM_MODEL_OPTION: model, ANTHROPIC_MODEL: model })

function routeVariables({ endpoint, model }: LocalModelRoute): Record<string, string> {
  return {
    ...modelVariables(model),
    // Remove the version from the address, because Claude adds it itself.
    ANTHROPIC_BASE_URL: endpoint.replace(/\/v1\/?$/, ''),
    // Claude requires a token. Use a dummy, so that it doesn't send the user's real key to the local model's
    // server.
    ANTHROPIC_AUTH_TOKEN: 'local',
    ANTHROPIC_API_KEY: '',
    // If the user's shell sets one of these, Claude would send everything to a cloud instead of the local
    // model. So clear them.
    ...Object.fromEntries(
      Object.keys(process.env).flatMap((name) => (selectsClaudeCloud(name) ? [[name, '']] : [])),
    ),
    ANTHROPIC_DEFAULT_OPUS_MODEL: model,
    ANTHROPIC_DEFAULT_SONNET_MODEL: model,
    ANTHROPIC_DEFAULT_HAIKU_MODEL: model,
    CLAUDE_CODE_SUBAGENT_MODEL: model,
  }
}

function offerAliases(told: ProviderCapabilities, profile: ClaudeProfileConfig): ProviderCapabilities {
  const aliases = (profile.models ?? []).map(({ id, label }) => ({ id, label: label || id }))
  const allowed = (efforts: string[]) => efforts.filter((effort) => profile.efforts?.includes(effort) ?? true)
  const efforts = allowed(told.efforts)
  const modelEfforts = Object.entries({ ...told.modelEfforts, ...profile.modelEfforts })
  return {
    ...told,
    models: [...aliases, ...told.models.filter(({ id }) => !aliases.some((alias) => alias.id === id))],
    efforts,
    defaultEffort: [profile.defaultEffort, told.defaultEffort].find((id) => id && efforts.includes(id)),
    modelEfforts: Object.fromEntries(modelEfforts.map(([model, tiers]) => [model, allowed(tiers)])),
  }
}
