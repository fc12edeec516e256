/*
 * Checks how agent kinds are reduced to provider kinds.
 */
import { expect, it } from 'vitest'
import { isGenericAgentKind, normalizeProviderKind } from './providerKind.ts'

// Former kinds must be matched whole before the cut at the colon, or "acp-generic:antigravity-acp"
// would count as generic.
it.each([
  ['codex', 'codex', false],
  ['codex:work:2', 'codex', false],
  ['opencode2', 'opencode', false],
  ['acp-generic:antigravity-acp', 'antigravity', false],
  ['acp-generic:goose', 'acp-generic', true],
  ['', '', false],
])('converts the agent kind "%s" to the provider kind "%s"', (kind, normalized, generic) => {
  expect(normalizeProviderKind(kind)).toBe(normalized)
  expect(isGenericAgentKind(kind)).toBe(generic)
})
