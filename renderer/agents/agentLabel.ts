import { t } from '../frame/text/t.ts'

/** Rows of the past still tell of a profile that was removed since: by its agent's name, and its own id. */
export function agentLabel(kind: string, labelOf: (kind: string) => string | undefined): string {
  const [driver = '', profile] = kind.split(/:(.*)/, 2)
  const provider = labelOf(driver)
  return labelOf(kind) ?? (provider && profile ? t('{provider} · {profile}', { provider, profile }) : kind)
}
