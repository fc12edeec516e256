/*
 * Checks how an account id leads to a provider, and how reported limits become the two usage
 * rings. Most cases are table rows that go through `pickUsageRings`, and the last test covers the
 * grouping by model family.
 */
import { expect, it } from 'vitest'
import { findUsageProvider } from './usage.ts'
import { pickUsageRings, ringGroupsFor } from './usageRings.ts'
import type { UsageWindow } from './usageSnapshot.ts'

/**
 * Keeps the order in which the ids are written, which decides between equal percentages.
 */
const used = (windows: Record<string, number>): UsageWindow[] =>
  Object.entries(windows).map(([id, usedPercent]) => ({ id, label: `${id} · limit`, usedPercent }))

it('finds the usage provider of an agent profile', () => {
  expect(findUsageProvider('claude:work')?.id).toBe('claude')
  // Only the part before the first colon counts, so `claude` after it isn't found.
  expect(findUsageProvider('other:claude')).toBeUndefined()
})

/**
 * The chosen family that is gone must lead to the first group, with 1 percent, and not to the
 * highest usage, with 5.
 */
const families = { 'antigravity:claude': 5, 'antigravity:gemini-pro': 1 }

it.each<[string, string, Record<string, number>, rings: string[], chosenFamily?: string]>([
  ['two main limits', 'cursor', { weekly: 40, 'cursor-api': 10 }, ['weekly', 'cursor-api']],
  ['one main limit if the other is missing', 'cursor', { 'cursor-api': 10 }, ['cursor-api']],
  ["a profile's limits", 'claude:work', { monthly: 9, 'session-5h': 1, weekly: 2 }, ['session-5h', 'weekly']],
  ['the highest usage if no main limit is reported', 'gemini', { a: 20, b: 75, c: 75 }, ['b']],
  ['nothing if no limits are reported', 'claude', {}, []],
  ['the chosen model family', 'antigravity', families, ['antigravity:claude'], 'claude'],
  [
    'another model family if the chosen one is gone',
    'antigravity',
    families,
    ['antigravity:gemini-pro'],
    'gone',
  ],
])('the usage rings show %s', (_name, id, windows, [outer, inner], chosenFamily) => {
  const rings = pickUsageRings(id, used(windows), chosenFamily)
  // A row with one ring leaves `inner` undefined, so an unexpected second ring fails the test.
  expect([rings.outer?.id, rings.inner?.id]).toEqual([outer, inner])
})

it('groups the limits of an account by model family, new families included', () => {
  const groups = ringGroupsFor(
    'antigravity',
    used({
      'antigravity:nova:weekly': 1,
      'antigravity:nova:monthly': 2,
      'antigravity:gemini:weekly': 3,
      'antigravity:gemini-pro': 4,
      'antigravity:gemini-flash': 5,
      'antigravity:gemini-argon': 6,
    }),
  )
  // The order counts too, and `claude` stays in the list without limits.
  expect(groups.map(({ key, outer, inner }) => [key, outer, inner])).toEqual([
    ['gemini', ['antigravity:gemini-flash', 'antigravity:gemini-pro'], ['antigravity:gemini:weekly']],
    ['claude', [], []],
    ['nova', ['antigravity:nova:weekly'], ['antigravity:nova:monthly']],
    ['gemini-4-argon', ['antigravity:gemini-argon'], []],
  ])
  expect(groups[2]?.label).toBe('antigravity:nova:weekly')
})
