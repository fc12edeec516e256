/*
 * Tests the conversion between a server's configuration and its form, and the validation of the
 * form. The first tests go from configuration to form and back and expect an equal configuration.
 * The later ones fill a blank form with a few values and compare the complete set of errors, so an
 * unexpected extra error fails too.
 */
import { expect, it } from 'vitest'
import { McpServerConfigSchema } from '../../../contracts/records/extensions/mcpServer.ts'
import {
  blankMcpServerForm,
  type McpServerForm,
  mcpServerFormToConfig,
  mcpServerToForm,
  validateMcpServerForm,
} from './serverForm.ts'

const serverWith = (transport: object) =>
  McpServerConfigSchema.parse({ id: 'a', name: 'notes', description: 'Mine', transport })

it.each([
  [
    'a program with awkward arguments',
    { command: 'npx', args: ['a b', '', '"', '\\', 'C:\\New\\', '--x="1 2"'] },
  ],
  [
    'a folder and a multi-line key',
    { command: 'npx', cwd: '/work', env: { KEY: 'a\nb=c', Q: '"q"', E: '' } },
  ],
])('converts %s to a form and back without changes', (_name, transport) => {
  // The server is also the base of the conversion back, as when an unchanged server is saved in
  // the editor.
  const server = serverWith({ type: 'stdio', ...transport })
  expect(mcpServerFormToConfig(mcpServerToForm(server), server)).toEqual(server)
})

it('converts a remote MCP server to a form and back, even if it was a local program before', () => {
  const server = serverWith({ type: 'http', url: 'https://a.example/mcp', headers: { 'X-Key': 'a:b' } })
  // The command and the folder of the former program mustn't turn up in the HTTP configuration.
  const before = serverWith({ type: 'stdio', command: 'npx', cwd: '/work' })
  expect(mcpServerFormToConfig(mcpServerToForm(server), before)).toEqual(server)
})

const program = { name: 'notes', command: 'npx' }
const remote = { name: 'notes', transportType: 'http' as const, url: 'https://a.example' }
/**
 * The names 'docs' and 'old' are taken, but 'old' is the server's own. So 'DOCS' is a duplicate,
 * while 'Old' is accepted.
 */
const errorsOf = (typed: Partial<McpServerForm>) =>
  validateMcpServerForm({ ...blankMcpServerForm(), ...typed }, new Set(['docs', 'old']), 'old').errors

// The case without input expects a missing command and no missing address, so a blank form stands
// for a local program.
it.each<[string, Partial<McpServerForm>, object]>([
  ['no input', {}, { name: 'name-required', command: 'command-required' }],
  ['a space in the name', { ...program, name: 'my notes' }, { name: 'name-invalid' }],
  ['a built-in name', { ...program, name: 'Chrome' }, { name: 'name-reserved' }],
  ['a name that is taken', { ...program, name: 'DOCS' }, { name: 'name-duplicate' }],
  ['a variable without a value', { ...program, envText: 'A=1\n\nB' }, { envText: 'env-invalid' }],
  ['a variable given twice', { ...program, envText: 'A=1\nA=2' }, { envText: 'env-invalid' }],
  ['a timeout below one millisecond', { ...program, timeoutMs: '0.5' }, { timeoutMs: 'timeout-invalid' }],
  ['a password in the address', { ...remote, url: 'https://a:b@a.example' }, { url: 'url-invalid' }],
  ['no address', { ...remote, url: ' ' }, { url: 'url-required' }],
])('an MCP server form with %s has the errors $2', (_name, typed, errors) => {
  expect(errorsOf(typed)).toEqual(errors)
})

// The spaces around ' notes ' are accepted, unlike the one inside 'my notes' above.
it.each([
  ['a valid program', ' notes '],
  ["the server's own name in another case", 'Old'],
])('an MCP server form with %s has no errors', (_name, name) => {
  expect(errorsOf({ ...program, name })).toEqual({})
})
