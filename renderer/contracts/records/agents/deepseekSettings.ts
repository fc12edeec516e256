/*
 * Defines the settings of the DeepSeek agent and turns stored values into a complete set. The type
 * of a setting's default decides how its stored value is checked: a boolean by type, a text
 * against a list of choices or a number range. A value that fails gets its default, so one bad
 * entry doesn't affect the others.
 */
import type { AgentSettings } from '../../settings/machineSettings.ts'

/** Numbers are stored as strings. An empty string leaves the choice to the agent. */
export const DEEPSEEK_DEFAULTS = Object.freeze({
  codeMode: false,
  applyPatch: false,
  readBeforeEdit: false,
  sessionSearch: false,
  ralphLoop: false,
  officeTools: false,
  subagentInterrupt: false,
  webSearchProvider: '',
  webFetchProvider: '',
  webBilling: '',
  webSearchCount: '',
  maxSubagentDepth: '',
  maxActiveSubagents: '',
  maxParallelToolCalls: '',
  shellTimeoutSeconds: '',
  uploadSessionLog: true,
})
export type DeepseekSettingKey = keyof typeof DEEPSEEK_DEFAULTS
export const DEEPSEEK_SETTING_KEYS = Object.keys(DEEPSEEK_DEFAULTS) as DeepseekSettingKey[]

/**
 * The settings key for the services from which the agent gets its models. A host that doesn't manage these
 * services lists this key in `unusedSettings`.
 */
export const MODEL_PROVIDERS_KEY = 'modelProviders'

export const DEEPSEEK_NUMBER_LIMITS = {
  webSearchCount: { min: 1, max: 50 },
  maxSubagentDepth: { min: 0, max: 16 },
  maxActiveSubagents: { min: 1, max: 64 },
  maxParallelToolCalls: { min: 1, max: 64 },
  shellTimeoutSeconds: { min: 5, max: 600 },
}
export type DeepseekNumberKey = keyof typeof DEEPSEEK_NUMBER_LIMITS

const CHOICES: Partial<Record<DeepseekSettingKey, string[]>> = {
  webSearchProvider: ['deepseek-search-api', 'deepseek-official'],
  webFetchProvider: ['deepseek-fetch-api'],
  webBilling: ['account', 'api-key'],
}

export type DeepseekSettings = Record<DeepseekSettingKey, boolean | string>

/** Replaces absent or invalid values with their defaults. */
export function readDeepseekSettings(stored: AgentSettings | undefined): DeepseekSettings {
  const values = DEEPSEEK_SETTING_KEYS.map((key) => [key, readValue(key, stored?.[key])])
  return Object.fromEntries(values) as DeepseekSettings
}

export function hasCustomDeepseekSettings(settings: DeepseekSettings): boolean {
  // Strict comparison suits the output of readDeepseekSettings, where numbers are already in plain
  // form. Turning off `uploadSessionLog` also counts, as its default is true.
  return DEEPSEEK_SETTING_KEYS.some((key) => settings[key] !== DEEPSEEK_DEFAULTS[key])
}

export function parseDeepseekNumber(key: DeepseekNumberKey, text: string): number | undefined {
  const { min, max } = DEEPSEEK_NUMBER_LIMITS[key]
  // Only digits pass, so "-1", "1.5" and an empty text become NaN, which fails both comparisons
  // below.
  const value = /^\d+$/.test(text.trim()) ? Number(text) : Number.NaN
  return value >= min && value <= max ? value : undefined
}

function readValue(key: DeepseekSettingKey, stored: unknown): boolean | string {
  const usual = DEEPSEEK_DEFAULTS[key]
  if (typeof usual === 'boolean') return typeof stored === 'boolean' ? stored : usual
  if (typeof stored !== 'string') return usual
  const choices = CHOICES[key]
  if (choices) return choices.find((choice) => choice === stored.trim()) ?? usual
  // A text setting without choices must have an entry in DEEPSEEK_NUMBER_LIMITS, or reading a
  // stored text for it throws; the cast hides this from the type checker. For webSearchCount, " 08
  // " becomes "8", while "51" gives the default.
  return String(parseDeepseekNumber(key as DeepseekNumberKey, stored) ?? usual)
}
