import type { AgentSettings } from './machineSettings.ts'

/**
 * Agent settings that are credentials. They stay on the host that uses them: each is written by a separate
 * call, and no document that is sent to another machine or stored in a browser contains them.
 */
export const SECRET_AGENT_SETTING_KEYS: readonly string[] = ['sdkApiKey']

/**
 * Sent to clients in place of a secret, so that they know that there is one but not what it is. If a client
 * sends this mask back, the host keeps the stored secret.
 */
export const SECRET_MASK = '***********'

type AgentSettingsByKind = Readonly<Record<string, AgentSettings>>

export function withoutAgentSecrets(settings: AgentSettingsByKind): Record<string, AgentSettings> {
  return Object.fromEntries(
    Object.entries(settings).map(([kind, values]) => [kind, pickSettings(values, (key) => !isSecret(key))]),
  )
}

/**
 * Returns the agent settings to store after a client has changed them. Clients never send credentials, so
 * those in `stored` are kept.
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
