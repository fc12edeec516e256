/*
 * Checks which differences make two thread configurations unequal. Each table row changes one
 * shared base config, and a separate test covers the crew, where null and undefined must count as
 * the same.
 */
import { expect, it } from 'vitest'
import type { ThreadConfig } from './threadConfig.ts'
import { crewBindingsEqual, threadConfigsEqual } from './threadConfigEquality.ts'

const role = { id: 'r', label: 'R', selection: { agentKind: 'claude', model: 'm' } }
const crew = { version: 1 as const, crewId: 'c1', policy: 'crew-only' as const, roles: [role] }
const selectionBinding = {
  version: 1 as const,
  kind: 'family-member' as const,
  owner: { agentKind: 'claude', presentationMode: 'gui' as const },
  model: 'm',
  inertValues: { fast: false },
}
const config: ThreadConfig = { model: 'm', crew, selectionBinding, pluginOverrides: { a: true, b: false } }

// Each change is spread over `config`, so it replaces a whole member instead of merging with it.
// The base has neither `effort` nor `mcpServerOverrides`, so the rows with `''` and `{}` prove
// that empty differs from absent.
it.each<[string, 'equal' | 'different', Partial<ThreadConfig>]>([
  ['the order of overrides', 'equal', { pluginOverrides: { b: false, a: true } }],
  ['their origin', 'equal', { importedFrom: { path: '/x', importedAt: 'now' } }],
  [
    "the order of the crew's fields",
    'equal',
    { crew: { roles: [role], policy: 'crew-only', crewId: 'c1', version: 1 } },
  ],
  ['the source crew', 'different', { crew: { ...crew, crewId: 'c2' } }],
  ['the number of overrides', 'different', { pluginOverrides: { a: true, b: false, c: true } }],
  ['whether overrides are empty or missing', 'different', { mcpServerOverrides: {} }],
  [
    'the values that the model implies',
    'different',
    { selectionBinding: { ...selectionBinding, inertValues: { effort: 'low' } } },
  ],
  ['the WSL distribution', 'different', { executionEnvironment: { kind: 'wsl', distro: 'Debian' } }],
  ['the effort level', 'different', { effort: '' }],
])('thread configurations that differ only in %s count as %s', (_name, result, change) => {
  expect(threadConfigsEqual(config, { ...config, ...change })).toBe(result === 'equal')
  // The swapped order matters because `overrideMapsEqual` looks up only the keys of its first
  // argument. With `c` only in the second, the key count alone reveals the difference.
  expect(threadConfigsEqual({ ...config, ...change }, config)).toBe(result === 'equal')
})

it('treats a crew of null like no crew', () => {
  expect(crewBindingsEqual(null, undefined)).toBe(true)
  expect(crewBindingsEqual(null, crew)).toBe(false)
})
