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

it.each<[string, Partial<ThreadConfig>, boolean]>([
  ['overrides in another order', { pluginOverrides: { b: false, a: true } }, true],
  ['another origin', { importedFrom: { path: '/x', importedAt: 'now' } }, true],
  [
    'crew members in another order',
    { crew: { roles: [role], policy: 'crew-only', crewId: 'c1', version: 1 } },
    true,
  ],
  ['another source crew', { crew: { ...crew, crewId: 'c2' } }, false],
  ['one more override', { pluginOverrides: { a: true, b: false, c: true } }, false],
  ['empty overrides instead of none', { mcpServerOverrides: {} }, false],
  [
    'the values that the model implies',
    { selectionBinding: { ...selectionBinding, inertValues: { effort: 'low' } } },
    false,
  ],
  ['the WSL distribution', { executionEnvironment: { kind: 'wsl', distro: 'Debian' } }, false],
  ['the effort level', { effort: '' }, false],
])('treats thread configurations that differ by %s as equal: $2', (_name, change, equal) => {
  expect(threadConfigsEqual(config, { ...config, ...change })).toBe(equal)
  expect(threadConfigsEqual({ ...config, ...change }, config)).toBe(equal)
})

it('treats a crew of null like no crew', () => {
  expect(crewBindingsEqual(null, undefined)).toBe(true)
  expect(crewBindingsEqual(null, crew)).toBe(false)
})
