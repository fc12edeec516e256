import { expect, it } from 'vitest'
import { findUsageProvider } from './usage.ts'
import { pickUsageRings, ringGroupsFor } from './usageRings.ts'
import type { UsageWindow } from './usageSnapshot.ts'

const used = (windows: Record<string, number>): UsageWindow[] =>
  Object.entries(windows).map(([id, usedPercent]) => ({ id, label: `${id} · limit`, usedPercent }))

it('finds the usage provider of an agent profile', () => {
  expect(findUsageProvider('claude:work')?.id).toBe('claude')
  expect(findUsageProvider('other:claude')).toBeUndefined()
})

it.each<[string, Record<string, number>, string | undefined, string?, string?]>([
  ['cursor', { weekly: 40, 'cursor-api': 10 }, undefined, 'weekly', 'cursor-api'],
  ['cursor', { 'cursor-api': 10 }, undefined, 'cursor-api'],
  ['claude:work', { monthly: 9, 'session-5h': 1, weekly: 2 }, undefined, 'session-5h', 'weekly'],
  ['gemini', { a: 20, b: 75, c: 75 }, undefined, 'b'],
  ['claude', {}, undefined],
  ['antigravity', { 'antigravity:claude': 5, 'antigravity:gemini-pro': 1 }, 'claude', 'antigravity:claude'],
  ['antigravity', { 'antigravity:claude': 5, 'antigravity:gemini-pro': 1 }, 'gone', 'antigravity:gemini-pro'],
])(
  'for %s with the limits %j, shows the usage rings $3 and $4 (chosen model family: $2)',
  (id, windows, group, outer, inner) => {
    const rings = pickUsageRings(id, used(windows), group)
    expect([rings.outer?.id, rings.inner?.id]).toEqual([outer, inner])
  },
)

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
  expect(groups.map(({ key, outer, inner }) => [key, outer, inner])).toEqual([
    ['gemini', ['antigravity:gemini-flash', 'antigravity:gemini-pro'], ['antigravity:gemini:weekly']],
    ['claude', [], []],
    ['nova', ['antigravity:nova:weekly'], ['antigravity:nova:monthly']],
    ['gemini-4-argon', ['antigravity:gemini-argon'], []],
  ])
  expect(groups[2]?.label).toBe('antigravity:nova:weekly')
})
