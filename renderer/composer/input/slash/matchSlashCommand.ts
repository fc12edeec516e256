import type { SlashCommandEntry } from '../../../contracts/records/agents/capabilities.ts'

export type SlashCommandMatch = {
  /** The quality of the match. Lower is better. */
  tier: number
  /** The matching part of the label. Undefined if only the id matches. */
  highlight?: { start: number; end: number }
}

export function commandLabel({ id, section, skillName }: SlashCommandEntry): string {
  return section === 'skills' ? (skillName ?? id) : id
}

/** Whether the command is a skill that is called with "$". These can be anywhere in a prompt. */
export function isDollarCommand({ section, skillInvocation }: SlashCommandEntry): boolean {
  return section === 'skills' && skillInvocation?.startsWith('$') === true
}

export function matchSlashCommand(command: SlashCommandEntry, query: string): SlashCommandMatch | undefined {
  if (query.startsWith('$') && !isDollarCommand(command)) return undefined
  const wanted = query.replace(/^\$/, '')
  const inLabel = findIn(commandLabel(command), wanted)
  if (inLabel) return inLabel
  const inId = findIn(command.id, wanted)
  return inId && { tier: inId.tier }
}

/** Returns the matching commands, best match first. The section with the best match comes first, too. */
export function filterSlashCommands(
  commands: readonly SlashCommandEntry[],
  query: string | undefined,
): SlashCommandEntry[] {
  if (query === undefined) return []
  const ranked = commands
    .flatMap((command) => {
      const match = matchSlashCommand(command, query)
      return match ? { command, tier: match.tier } : []
    })
    .toSorted((a, b) => a.tier - b.tier)
    .map(({ command }) => command)
  const leads = ({ section }: SlashCommandEntry) => section === ranked[0]?.section
  return [...ranked.filter(leads), ...ranked.filter((command) => !leads(command))]
}

/** From best to worst: the whole name, its start, the start of a word, any part. */
const TIERS = ['^%$', '^%', '(?<=[-_:./ ])%', '%']

function findIn(name: string, wanted: string): SlashCommandMatch | undefined {
  const literal = wanted.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
  for (const [tier, pattern] of TIERS.entries()) {
    const match = new RegExp(
      pattern.replace('%', () => literal),
      'iu',
    ).exec(name)
    if (match) return { tier, highlight: { start: match.index, end: match.index + match[0].length } }
  }
  return undefined
}
