/*
 * Checks that tool schemas nested too deeply are cut and that unusable patterns are dropped. The
 * small builders above the tests make both the inputs and the expected results, so each case reads
 * as a schema before and after. Equality is by structure, except where an unchanged tool must come
 * back as the same object.
 */
import { expect, it } from 'vitest'
import { limitToolSchemaDepth, removeInvalidSchemaPatterns } from './toolSchemas.ts'

const CUT = { description: 'See the original input schema in the tool description.' }
const object = (properties: object, more: object = {}) => ({ type: 'object', properties, ...more })
const text = { type: 'string' }
/**
 * Refers to itself through the root's `$defs`, so the cases below are cut for recursion at the
 * second visit, long before the limit of 5.
 */
const tree = object({ child: { $ref: '#/$defs/tree' } })

it.each([
  ['an object inside an object', 1, object({ a: text, b: object({ c: text }) }), object({ a: text, b: CUT })],
  ['a list of objects', 1, { type: 'array', items: { type: 'object' } }, { type: 'array', items: CUT }],
  [
    'a reference to itself',
    5,
    object({ tree }, { $defs: { tree } }),
    object({ tree: object({ child: CUT }) }, { $defs: { tree } }),
  ],
  [
    'a reference to another document',
    5,
    object({ a: { $ref: 'https://example.com/a' } }),
    object({ a: CUT }),
  ],
  [
    'a root that is nested too deeply',
    1,
    { $ref: '#/$defs/a', $defs: { a: object({ b: object({}) }) } },
    { type: 'object', ...CUT },
  ],
])('shortens the schema of a tool at %s', (_name, limit, inputSchema, expected) => {
  // The copy from before the call serves twice: the description must quote the uncut schema, and
  // the input itself must not be changed.
  const before = structuredClone(inputSchema)
  const tool = limitToolSchemaDepth({ name: 'grow', description: 'Grows.', inputSchema }, limit)
  expect(tool.inputSchema).toEqual(expected)
  expect(tool.description).toBe(
    `Grows.\n\nOriginal input JSON schema (the tool server is responsible for validating arguments):\n${JSON.stringify(before)}`,
  )
  expect(inputSchema).toEqual(before)
})

it('does not change the schema of a tool that is not too deep', () => {
  const tool = { inputSchema: object({ a: { $ref: '#/$defs/name' } }, { $defs: { name: text } }) }
  // The reference leads to a string, which adds no level: the root object is level 1, so a limit
  // of 1 still fits.
  expect(limitToolSchemaDepth(tool, 1)).toBe(tool)
})

it('removes invalid regular expressions from a schema, at any depth', () => {
  // Without an argument the `pattern` key is absent, which gives the expected result for an
  // invalid one.
  const schema = (pattern?: string) => {
    const part = { type: 'string', ...(pattern !== undefined && { pattern }) }
    return object({ a: part, b: { anyOf: [part] } }, { $defs: { c: part }, additionalProperties: false })
  }
  expect(removeInvalidSchemaPatterns(schema('(['))).toEqual(schema())
  expect(removeInvalidSchemaPatterns(schema('^\\w+$'))).toEqual(schema('^\\w+$'))
})
