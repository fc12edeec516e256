import { expect, it } from 'vitest'
import { formatMcpServersExport, parseMcpServersJson } from './mcpJson.ts'

const read = (value: unknown) =>
  parseMcpServersJson(typeof value === 'string' ? value : JSON.stringify(value), () => 'id')
const notes = { command: 'npx' }

it.each([
  ['text that is not JSON', 'hello', 'invalid-json'],
  ['a list instead of an object', [notes], 'invalid-shape'],
  ['no servers', { mcpServers: {} }, 'invalid-shape'],
  ['two names that differ only in case', { notes, Notes: notes }, 'invalid-server'],
  ['a built-in name', { Chrome: notes }, 'invalid-server'],
  ['one invalid server among valid ones', { notes, docs: { args: [] } }, 'invalid-server'],
  ['a local program that is declared as remote', { notes: { ...notes, type: 'http' } }, 'invalid-server'],
  ['an empty URL before a valid one', { a: { httpUrl: '', url: 'https://a.example' } }, 'invalid-server'],
  ['text instead of a boolean', { notes: { ...notes, enabled: 'no' } }, 'invalid-server'],
])('rejects the whole MCP configuration if it contains %s', (_name, value, code) => {
  expect(read(value)).toMatchObject({ ok: false, code })
})

it('lists the names of invalid servers', () => {
  const document = read({ notes, 'Kasse & Lager': notes, NOTES: notes, docs: { args: [] } })
  const names = ['Kasse & Lager', 'NOTES', 'docs']
  expect(document).toMatchObject({ names, describesServers: true })
  expect(read({ name: 'shop', scripts: {} })).toMatchObject({ describesServers: false })
})

it('reads the MCP configuration of other agents, and its own export', () => {
  const document = read({
    mcpServers: {
      notes: { command: ' npx ', args: ['-y'], env: { A: '1' }, cwd: '/work', disabled: true, timeout: 5 },
      docs: { serverUrl: 'https://a.example/sse', type: 'sse', description: ' Docs ' },
    },
  })
  if (!document.ok) throw new Error(document.code)
  expect(document.servers).toMatchObject([
    { name: 'notes', enabled: false, timeoutMs: 5, transport: { command: 'npx', cwd: '/work' } },
    { name: 'docs', description: 'Docs', timeoutMs: 30_000, transport: { type: 'sse', headers: {} } },
  ])
  expect(read(formatMcpServersExport(document.servers))).toEqual(document)
  // In this document, `mcpServers` is the name of a server, not the usual list of servers.
  expect(read({ mcpServers: notes })).toMatchObject({ ok: true, servers: [{ name: 'mcpServers' }] })
})
