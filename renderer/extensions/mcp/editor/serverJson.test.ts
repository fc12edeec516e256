import { expect, it } from 'vitest'
import { readServerJson } from './serverJson.ts'

it.each([
  ['a space in the name', { 'my notes': { command: 'npx' } }, /^Use letters/],
  ['a built-in name', { chrome: { command: 'npx' } }, /built-in/],
  ['no command', { notes: {} }, /needs a name, and a command/],
  ['no name', { command: 'npx', args: [] }, /needs a name, and a command/],
])('for the JSON of an MCP server with %s, shows the error $2', (_case, document, error) => {
  const read = readServerJson(JSON.stringify(document), 'id', new Set(), undefined)
  expect(read).toEqual({ error: expect.stringMatching(error) })
})

it('reads a server that was copied from the middle of a JSON file', () => {
  const read = readServerJson('  "notes": { "command": "npx" },\n', 'id', new Set(), undefined)
  expect(read).toMatchObject({ server: { name: 'notes', transport: { command: 'npx' } } })
})
