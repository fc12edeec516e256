/*
 * Keeps the user's routing preferences in the host settings, where a preference is found by its
 * set of tags. Setting one and removing one both start from the stored list without the matching
 * entry.
 */
import type { RoutingOverride } from '../../renderer/contracts/records/agents/modelPicks.ts'
import type { HostContext } from '../hostContext.ts'
import { saveSettings } from '../settings/saveSettings.ts'
import { normalizeTag } from './routing.ts'

/* The user's preferences for which agent gets which kind of work. Each change returns the whole list. */

const MAX_OVERRIDES = 100

export function setRoutingOverride(host: HostContext, override: RoutingOverride): RoutingOverride[] {
  const others = without(host, override.tags)
  // Counted after the entry with the same tags is taken out, so with 100 stored, replacing one
  // still works (99 others).
  if (others.length >= MAX_OVERRIDES) throw new Error('There are too many preferences. Remove one first.')
  return save(host, [...others, { ...override, tags: [...new Set(override.tags.map(normalizeTag))] }])
}

export function removeRoutingOverride(host: HostContext, tags: readonly string[]): RoutingOverride[] {
  return save(host, without(host, tags))
}

/**
 * Order and repeats don't matter: `b, a, b` gives the same key as `a, b`.
 */
export const tagsKey = (tags: readonly string[] = []) =>
  JSON.stringify([...new Set(tags.map(normalizeTag))].sort())

function without({ settings }: HostContext, tags: readonly string[]): RoutingOverride[] {
  return settings.read().crossagentRoutingOverrides.filter((one) => tagsKey(one.tags) !== tagsKey(tags))
}

function save(host: HostContext, crossagentRoutingOverrides: RoutingOverride[]): RoutingOverride[] {
  saveSettings(host, { ...host.settings.read(), crossagentRoutingOverrides })
  return crossagentRoutingOverrides
}
