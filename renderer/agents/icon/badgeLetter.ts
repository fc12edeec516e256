import {
  genericAgentDisplayName,
  normalizeProviderKind,
} from '../../contracts/records/agents/providerKind.ts'

/** Returns the character that represents an agent without an icon. */
export function badgeLetter(text: string): string {
  const name = text.replace(/^acp-generic:/, '').trim()
  const first = /[A-Za-z0-9]/.exec(name)?.[0] ?? new Intl.Segmenter().segment(name).containing(0)?.segment
  return first?.toUpperCase() ?? '?'
}

/**
 * Returns the text whose first letter represents an agent without an icon. Ignores a label that only repeats
 * the agent's kind: all kinds from the registry start with the same word, so they would all get the same
 * letter.
 */
export function genericAgentBadgeText(kind: string, fallbackLabel = ''): string {
  const base = normalizeProviderKind(kind)
  const id = kind.slice(base.length + 1)
  const label = fallbackLabel.trim()
  if (label.toLowerCase().startsWith(`${base.toLowerCase()}:`)) return id
  return genericAgentDisplayName(label, kind) || id
}
