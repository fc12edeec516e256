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
  ['the order of overrides', { pluginOverrides: { b: false, a: true } }, true],
  ['their origin', { importedFrom: { path: '/x', importedAt: 'now' } }, true],
  [
    'the order of crew members',
    { crew: { roles: [role], policy: 'crew-only', crewId: 'c1', version: 1 } },
    true,
  ],
  ['the source crew', { crew: { ...crew, crewId: 'c2' } }, false],
  ['the number of overrides', { pluginOverrides: { a: true, b: false, c: true } }, false],
  ['whether overrides are empty or missing', { mcpServerOverrides: {} }, false],
  [
    'the values that the model implies',
    { selectionBinding: { ...selectionBinding, inertValues: { effort: 'low' } } },
    false,
  ],
  ['the WSL distribution', { executionEnvironment: { kind: 'wsl', distro: 'Debian' } }, false],
  ['the effort level', { effort: '' }, false],
])('treats thread configurations as equal if they differ only in %s: $2', (_name, change, equal) => {
  expect(threadConfigsEqual(config, { ...config, ...change })).toBe(equal)
  expect(threadConfigsEqual({ ...config, ...change }, config)).toBe(equal)
})

it('treats a crew of null like no crew', () => {
  expect(crewBindingsEqual(null, undefined)).toBe(true)
  expect(crewBindingsEqual(null, crew)).toBe(false)
})
