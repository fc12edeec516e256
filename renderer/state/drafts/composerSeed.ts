/** Text that another screen wants placed in a project's composer. */
export type ComposerSeed = {
  text: string
  /** Incremented with every seed of a project, so that the same text can be seeded again. */
  nonce: number
  /** The text starts with a skill invocation that the composer binds to that skill. */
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

/** Returns the seed that replaces a pending one. Null for blank text. */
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
 * Merges the seeds of two projects that turned out to be the same. The merged ones queue behind the kept
 * ones.
 */
export function mergeComposerSeeds(kept: ComposerSeed, merged: ComposerSeed): ComposerSeed {
  const { queued = [], ...seed } = merged
  return {
    ...kept,
    nonce: Math.max(kept.nonce, merged.nonce) + 1,
    queued: [...(kept.queued ?? []), seed, ...queued],
  }
}
