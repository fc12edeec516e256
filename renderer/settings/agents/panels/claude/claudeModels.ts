import type { ClaudeProfileConfig } from '../../../../contracts/records/agents/agentProfileConfig.ts'
import { type Message, msg } from '../../../../frame/text/t.ts'
import type { PresetVariables } from './environmentRows.ts'

export const CLAUDE_EFFORT_TIERS = ['low', 'medium', 'high', 'xhigh', 'max']
export const CLAUDE_FALLBACK_MODEL_IDS = ['default', 'opus', 'sonnet', 'haiku']

/** A model that a profile offers. Without `efforts`, it uses the effort levels of the profile. */
export type ModelRow = { rowId: string; id: string; label: string; efforts?: readonly string[] | undefined }

type ModelChoices = Pick<ClaudeProfileConfig, 'models' | 'efforts' | 'modelEfforts' | 'defaultEffort'>

/** A preset for running Claude with the models of another provider. */
export type ClaudeProfilePreset = ModelChoices & PresetVariables & { id: string; label: Message }

/** A preset decides where the user's key is sent, so add only what the provider documents. */
export const CLAUDE_PROFILE_PRESETS: readonly ClaudeProfilePreset[] = [
  {
    id: 'deepseek',
    label: msg('DeepSeek'),
    models: [
      { id: 'deepseek-v4-pro', label: 'DeepSeek V4 Pro' },
      { id: 'deepseek-v4-flash', label: 'DeepSeek V4 Flash' },
    ],
    ...servedBy('https://api.deepseek.com/anthropic', {
      keyName: 'ANTHROPIC_AUTH_TOKEN',
      model: 'deepseek-v4-pro',
      quickModel: 'deepseek-v4-flash',
    }),
  },
  {
    id: 'kimi',
    label: msg('Kimi'),
    models: [{ id: 'kimi-for-coding', label: 'Kimi for Coding' }],
    ...servedBy('https://api.kimi.com/coding/', { keyName: 'ANTHROPIC_API_KEY', model: 'kimi-for-coding' }),
  },
  {
    id: 'minimax',
    label: msg('MiniMax'),
    models: [{ id: 'MiniMax-M2.7', label: 'MiniMax M2.7' }],
    ...servedBy('https://api.minimax.io/anthropic', {
      keyName: 'ANTHROPIC_AUTH_TOKEN',
      model: 'MiniMax-M2.7',
    }),
  },
]

type Service = {
  keyName: 'ANTHROPIC_AUTH_TOKEN' | 'ANTHROPIC_API_KEY'
  model: string
  /** The model for small background tasks of the agent. */
  quickModel?: string
}

function servedBy(address: string, { keyName, model, quickModel = model }: Service): PresetVariables {
  const otherKey = keyName === 'ANTHROPIC_API_KEY' ? 'ANTHROPIC_AUTH_TOKEN' : 'ANTHROPIC_API_KEY'
  const open = {
    ANTHROPIC_BASE_URL: address,
    // Claude sends what it finds in any of these variables. Set them to an empty text, because credentials in
    // the user's shell would otherwise be sent to this provider.
    [otherKey]: '',
    CLAUDE_CODE_OAUTH_TOKEN: '',
    ANTHROPIC_CUSTOM_HEADERS: '',
    ANTHROPIC_DEFAULT_OPUS_MODEL: model,
    ANTHROPIC_DEFAULT_SONNET_MODEL: model,
    ANTHROPIC_DEFAULT_HAIKU_MODEL: quickModel,
  }
  return {
    envRows: [
      { key: keyName, value: '', sensitive: true },
      ...Object.entries(open).map(([key, value]) => ({ key, value, sensitive: false })),
    ],
  }
}

export function modelRowsFrom({ models = [], modelEfforts = {} }: ModelChoices): ModelRow[] {
  return models.map(({ id, label = '' }) => ({
    rowId: id,
    id,
    label,
    efforts: modelEfforts[id],
  }))
}

/** Finds the mistakes that would lose a row on saving: a missing or duplicate model id. */
export function findModelFault(rows: readonly ModelRow[]): 'model' | 'twin' | undefined {
  const ids = rows
    .filter(({ id, label, efforts }) => id.trim() || label.trim() || efforts)
    .map(({ id }) => id.trim())
  if (ids.includes('')) return 'model'
  return new Set(ids).size < ids.length ? 'twin' : undefined
}

/**
 * Converts the form to the stored configuration. Omits models without an id. Omits the effort levels if all
 * of them are enabled, because that is the default.
 */
export function modelChoicesFrom(rows: readonly ModelRow[], tiers: readonly string[]): ModelChoices {
  const enabled = CLAUDE_EFFORT_TIERS.filter((tier) => tiers.includes(tier))
  const named = [...new Map(rows.map((row) => [row.id.trim(), row]))].filter(([id]) => id !== '')
  const own = named.flatMap(([id, { efforts }]) =>
    efforts ? [[id, enabled.filter((tier) => efforts.includes(tier))] as const] : [],
  )
  return {
    ...(named.length > 0 && {
      models: named.map(([id, { label }]) => ({ id, ...(label.trim() && { label: label.trim() }) })),
    }),
    ...(enabled.length < CLAUDE_EFFORT_TIERS.length && { efforts: enabled }),
    ...(own.length > 0 && { modelEfforts: Object.fromEntries(own) }),
  }
}
