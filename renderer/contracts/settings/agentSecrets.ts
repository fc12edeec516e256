import type { AgentSettings } from './machineSettings.ts'

/**
 * Agent settings that are credentials. They stay on the host that uses them: each is written by a call of its own,
 * and no document that crosses to another machine or rests in a browser holds them.
 */
export const SECRET_AGENT_SETTING_KEYS: readonly string[] = ['sdkApiKey']

/** Stands wherever a secret is stored, and says only that there is one. Sent back, it keeps what is stored. */
export const SECRET_MASK = '***********'

type AgentSettingsByKind = Readonly<Record<string, AgentSettings>>

export function withoutAgentSecrets(settings: AgentSettingsByKind): Record<string, AgentSettings> {
  return Object.fromEntries(
    Object.entries(settings).map(([kind, values]) => [kind, pickSettings(values, (key) => !isSecret(key))]),
  )
}

/**
 * What a host stores when a client writes its settings: the client's document never carries credentials, so the masks
 * of those on the host stay.
 */
export function keepAgentSecrets(
  written: AgentSettingsByKind,
  stored: AgentSettingsByKind,
): Record<string, AgentSettings> {
  const settings = withoutAgentSecrets(written)
  for (const [kind, values] of Object.entries(stored)) {
    const secrets = pickSettings(values, isSecret)
    if (Object.keys(secrets).length > 0) settings[kind] = { ...settings[kind], ...secrets }
  }
  return settings
}

const isSecret = (key: string) => SECRET_AGENT_SETTING_KEYS.includes(key)

function pickSettings(values: AgentSettings, wanted: (key: string) => boolean): AgentSettings {
  return Object.fromEntries(Object.entries(values).filter(([key]) => wanted(key)))
}
