/** Text that another screen wants placed in a project's composer. */
export type ComposerSeed = {
  text: string
  /** Incremented if this text replaces one that the composer hasn't taken yet. */
  nonce: number
  /** Turns a skill's name at the start of the text into the skill, as if the user had selected it. */
  bindLeadingSkill?: true
  leadingSkillPluginId?: string
  enableMcpServerIds?: string[]
  queued?: Omit<ComposerSeed, 'queued'>[]
}

export type ComposerSeedOptions = {
  bindLeadingSkill?: boolean
  leadingSkillPluginId?: string
  enableMcpServerIds?: string[]
}

/**
 * Returns a request to put the text into a composer. Replaces the previous request if the composer hasn't
 * handled it yet. Null for blank text.
 */
export function nextComposerSeed(
  pending: ComposerSeed | undefined,
  text: string,
  { bindLeadingSkill, leadingSkillPluginId, enableMcpServerIds = [] }: ComposerSeedOptions = {},
): ComposerSeed | null {
  const trimmed = text.trim()
  if (!trimmed) return null
  return {
    text: trimmed,
    nonce: (pending?.nonce ?? 0) + 1,
    ...(bindLeadingSkill && { bindLeadingSkill: true }),
    ...(leadingSkillPluginId && { leadingSkillPluginId }),
    ...(enableMcpServerIds.length > 0 && { enableMcpServerIds: [...enableMcpServerIds] }),
  }
}

/**
 * Merges the texts that wait to be inserted into the composers of two projects, because both turned out to be
 * the same project. Those of the dropped project are placed after the others.
 */
export function mergeComposerSeeds(kept: ComposerSeed, merged: ComposerSeed): ComposerSeed {
  const { queued = [], ...seed } = merged
  return {
    ...kept,
    nonce: Math.max(kept.nonce, merged.nonce) + 1,
    queued: [...(kept.queued ?? []), seed, ...queued],
  }
}
