import type { UsageRingGroup } from './usage.ts'
import type { UsageWindow } from './usageSnapshot.ts'

/*
 * Antigravity has separate usage limits for each family of models, and the families change. So the groups of
 * limits that the user can select for the ring-shaped usage meter aren't fixed. They are built from the ids
 * of the limits that an account reports: `antigravity:<family>:<period>`. Older versions report a single
 * limit for a whole family.
 */

type MutableGroup = { key: string; label: string; outer: string[]; inner: string[] }

const defaultGroups = (): MutableGroup[] => [
  { key: 'gemini', label: 'Gemini', outer: [], inner: [] },
  { key: 'claude', label: 'Claude', outer: [], inner: [] },
]
const defaultKeys = new Set(defaultGroups().map((group) => group.key))

/**
 * The limits for short periods, which the usage meter shows as its outer ring. The inner ring shows those for
 * longer periods.
 */
const outerWindows: ReadonlySet<string> = new Set(['session-5h', 'daily'])

export function groupAntigravityUsageWindows(windows: readonly UsageWindow[]): readonly UsageRingGroup[] {
  const groups = new Map(defaultGroups().map((group) => [group.key, group]))
  const groupOf = (key: string, label: string): MutableGroup => {
    const group = groups.get(key) ?? { key, label, outer: [], inner: [] }
    groups.set(key, group)
    return group
  }

  for (const { id, label } of windows) {
    const [, key, window] = /^antigravity:([^:]+):([^:]+)$/.exec(id) ?? []
    if (!key || !window) continue
    const group = groupOf(key, label.split(' · ', 1)[0]?.trim() || key)
    addOnce(outerWindows.has(window) ? group.outer : group.inner, id)
  }

  const reported = (id: string) => windows.find((window) => window.id === id)
  const wholeGemini = [reported('antigravity:gemini-pro'), reported('antigravity:gemini-flash')]
    .filter((window) => window !== undefined)
    .sort((a, b) => b.usedPercent - a.usedPercent)
  for (const { id } of wholeGemini) addOnce(groupOf('gemini', 'Gemini').outer, id)
  if (reported('antigravity:claude')) addOnce(groupOf('claude', 'Claude').outer, 'antigravity:claude')
  const argon = reported('antigravity:gemini-argon')
  if (argon) addOnce(groupOf('gemini-4-argon', argon.label).outer, argon.id)

  return [...groups.values()].map(fillBothRings)
}

/**
 * Makes both rings of the usage meter show something. If all limits of a group would be in the same ring, the
 * first one goes to the outer ring and the others to the inner one. The groups `gemini` and `claude` don't
 * change.
 */
function fillBothRings(group: MutableGroup): UsageRingGroup {
  if (defaultKeys.has(group.key)) return group
  const [first, ...rest] = [...group.outer, ...group.inner]
  const oneSided = group.outer.length === 0 || group.inner.length === 0
  return first && rest.length > 0 && oneSided ? { ...group, outer: [first], inner: rest } : group
}

function addOnce(ids: string[], id: string): void {
  if (!ids.includes(id)) ids.push(id)
}
