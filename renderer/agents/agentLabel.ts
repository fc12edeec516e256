import { t } from '../frame/text/t.ts'

/**
 * Returns an agent's display name. For a removed profile, falls back to the agent's name with the profile's
 * id.
 */
export function agentLabel(kind: string, labelOf: (kind: string) => string | undefined): string {
  const [driver = '', profile] = kind.split(/:(.*)/, 2)
  const provider = labelOf(driver)
  return labelOf(kind) ?? (provider && profile ? t('{provider} · {profile}', { provider, profile }) : kind)
}
