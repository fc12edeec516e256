/*
 * Checks the limits of the tool header and presentation schemas by parsing small values built by
 * shared helpers. Rejected values mostly go just past one limit, and the last test shows that a
 * manifest is exempt from such limits.
 */
import { expect, it } from 'vitest'
import { ToolHeaderRequestSchema, ToolHeaderResultSchema } from './toolHeader.ts'
import { ToolPresentationManifestSchema, ToolPresentationSchema } from './toolPresentation.ts'

const digest = 'a'.repeat(64)
/**
 * A count of 0 gives an empty list, which tests the minimum of one item.
 */
const requestOf = (count: number, itemId = 'i', inputDigest = digest) => ({
  version: 1,
  items: Array(count).fill({ itemId, inputDigest }),
})
/**
 * Without arguments this is a valid version 1 result: `durationMs` is then undefined, which the
 * optional field accepts.
 */
const commandResult = (durationMs?: number, title: object = { kind: 'view', text: 'a.ts' }) => ({
  version: 1,
  items: [
    {
      status: 'ready',
      itemId: 'i',
      inputDigest: digest,
      header: { command: { kind: 'view', title }, failed: false, durationMs },
    },
  ],
})
const source = (path: (string | number)[]) => ({ root: 'payload', path, format: 'value' })
/**
 * Leaves out `maxItems` so that each case sets it. The schema takes exact literals, so 31 is
 * rejected although it is below 32.
 */
const limits = { maxInputBytes: 4_194_304, maxDepth: 64, maxNodes: 16_384, inputs: [] }

it.each([
  ['a request for 32 items', ToolHeaderRequestSchema, requestOf(32)],
  ['a command header', ToolHeaderResultSchema, commandResult()],
  [
    'the agreed limits',
    ToolPresentationSchema,
    { sections: [], headerProjection: { version: 2, maxItems: 32, ...limits } },
  ],
])('accepts %s as tool presentation data', (_name, schema, value) => {
  expect(schema.safeParse(value).success).toBe(true)
})

// Only failure is asserted, not its cause, so keep the rest of each value valid. For example,
// relabelling a version 1 result as 2 fails because its header has `command` where version 2 needs
// `tool`.
it.each([
  ['an empty request', ToolHeaderRequestSchema, requestOf(0)],
  ['a request for 33 items', ToolHeaderRequestSchema, requestOf(33)],
  ['an item id of 513 characters', ToolHeaderRequestSchema, requestOf(1, 'i'.repeat(513))],
  ['a digest in upper case', ToolHeaderRequestSchema, requestOf(1, 'i', 'A'.repeat(64))],
  ['a negative duration', ToolHeaderResultSchema, commandResult(-1)],
  ['an infinite duration', ToolHeaderResultSchema, commandResult(Infinity)],
  [
    'line numbers of 513 characters',
    ToolHeaderResultSchema,
    commandResult(1, { kind: 'view', text: '', lines: '1'.repeat(513) }),
  ],
  ['a header of another version', ToolHeaderResultSchema, { ...commandResult(), version: 2 }],
  [
    'a path with 13 segments',
    ToolPresentationSchema,
    { sections: [], header: { source: source(Array(13).fill('a')) } },
  ],
  [
    'an index over a million',
    ToolPresentationSchema,
    { sections: [], header: { source: source([1_000_001]) } },
  ],
  ['9 sections', ToolPresentationSchema, { sections: Array(9).fill({ kind: 'code', source: source([]) }) }],
  [
    'other limits',
    ToolPresentationSchema,
    { sections: [], headerProjection: { version: 2, maxItems: 31, ...limits } },
  ],
  ['a list instead of a manifest', ToolPresentationManifestSchema, []],
])('rejects %s as tool presentation data', (_name, schema, value) => {
  expect(schema.safeParse(value).success).toBe(false)
})

it('passes on a manifest that exceeds a limit', () => {
  // With 17 item types, one over the maximum of 16, the strict half of the union fails and the
  // open record takes the object.
  const manifest = {
    version: 1,
    itemTypes: Array(17).fill({ itemType: 't', presentation: { sections: [] }, later: true }),
  }
  // Equality also proves that the unknown key `later` survives, which a plain `z.object` would
  // have stripped.
  expect(ToolPresentationManifestSchema.parse(manifest)).toEqual(manifest)
})
