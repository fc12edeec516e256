/*
 * Checks the default presentation mode of a stored model choice, and the limits that usage records
 * and routing overrides must keep.
 */
import { expect, it } from 'vitest'
import { CrossagentSelectionUsageSchema, ModelPickSchema, RoutingOverrideSchema } from './modelPicks.ts'

const model = { agentKind: 'claude', modelId: 'm' }
/**
 * The rows below spread this override and replace one member, so that a rejection comes from that
 * member.
 */
const override = { tags: ['ui'], agentKind: 'claude', updatedAt: 0 }

it('reads a stored model choice without a presentation mode as one for the terminal', () => {
  expect(ModelPickSchema.parse(model).presentationMode).toBe('terminal')
})

// Each value is just outside its limit: a count must be positive, and an override takes 1 to 5
// tags of up to 32 characters and at most 3 fallbacks.
it.each([
  ['a usage record with the count 0', CrossagentSelectionUsageSchema, { ...model, count: 0, lastUsedAt: 1 }],
  ['a routing override without tags', RoutingOverrideSchema, { ...override, tags: [] }],
  ['a routing override with six tags', RoutingOverrideSchema, { ...override, tags: Array(6).fill('a') }],
  [
    'a routing override with a tag of 33 characters',
    RoutingOverrideSchema,
    { ...override, tags: ['a'.repeat(33)] },
  ],
  [
    'a routing override with four fallbacks',
    RoutingOverrideSchema,
    { ...override, fallbacks: Array(4).fill({ agentKind: 'codex' }) },
  ],
])('rejects %s', (_name, schema, value) => {
  expect(schema.safeParse(value).success).toBe(false)
})
