/*
 * Checks how the user's MCP servers get into the configuration of Claude and Codex. For Claude, a
 * small script replaces the real program and edits a temporary `.claude.json`, so one test can
 * follow the whole path: read the setup, install with its revision, read again, remove. For Codex,
 * the tests read the setup and look at `eligible`, without changing anything. All of them use the
 * folder in `path`, which is new for each test.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { AGENTS } from '../agents/agentTable.ts'
import type { HostContext } from '../hostContext.ts'
import { openStore } from '../store/openStore.ts'
import { changeNativeSetup, readNativeSetup } from './nativeServers.ts'

/** Imitates Claude's commands `mcp add-json --scope user NAME -` and `mcp remove --scope user NAME`. */
const PROGRAM = `#!${process.execPath}
const fs = require('node:fs')
const file = process.env.CLAUDE_CONFIG_DIR + '/.claude.json'
const settings = JSON.parse(fs.readFileSync(file, 'utf8'))
const [, command, , , name] = process.argv.slice(2)
if (command === 'remove') delete settings.mcpServers[name]
else settings.mcpServers[name] = JSON.parse(fs.readFileSync(0, 'utf8'))
fs.writeFileSync(file, JSON.stringify(settings))
`

let path: string
beforeEach(() => {
  path = mkdtempSync(join(tmpdir(), 'quorvane-native-'))
  writeFileSync(join(path, 'claude'), PROGRAM, { mode: 0o755 })
  writeFileSync(
    join(path, '.claude.json'),
    JSON.stringify({ theme: 'dark', mcpServers: { own: { url: 'x' } } }),
  )
})
afterEach(() => rmSync(path, { recursive: true }))

it("adds chosen servers to Claude's own configuration, and later removes only those", async () => {
  const transport = { type: 'stdio', command: 'notes', args: ['--all'], env: { TOKEN: 'secret' } }
  // Each server leads to another outcome: `notes` can be added, `own` meets an entry that the file
  // already has, `folder` needs a working folder, and `limited` has a disabled tool.
  const mcpServers = [
    { id: 'n', name: 'notes', transport, timeoutMs: 90_000 },
    { id: 'o', name: 'own', transport },
    { id: 'f', name: 'folder', transport: { ...transport, cwd: '/srv' } },
    { id: 'l', name: 'limited', transport, disabledTools: ['delete'] },
  ]
  const host = {
    store: openStore(':memory:'),
    settings: { read: () => ({ mcpServers }) },
  } as unknown as HostContext
  // `home` decides which file the host reads, and `CLAUDE_CONFIG_DIR` which one the script writes.
  // Both must name the same folder, or the host wouldn't see the script's changes.
  const definition = {
    ...AGENTS.find(({ kind }) => kind === 'claude')!,
    home: { path },
    env: { CLAUDE_CONFIG_DIR: path },
    interactive: join(path, 'claude'),
  }
  const { signal } = new AbortController()
  const file = () => JSON.parse(readFileSync(join(path, '.claude.json'), 'utf8')) as Record<string, object>
  const before = await readNativeSetup(host, definition)
  expect(before.candidates).toMatchObject([
    { name: 'notes', eligible: true, conflict: false, installed: false },
    { name: 'own', conflict: true },
    { name: 'folder', eligible: false },
    { name: 'limited', eligible: false },
  ])
  // Conflicting and ineligible servers are skipped without an error, so four ids lead to one
  // installed name.
  const all = { revision: before.revision!, installIds: ['n', 'o', 'f', 'l'], removeNames: [] }
  expect(await changeNativeSetup(host, definition, all, signal)).toMatchObject({ installedNames: ['notes'] })
  expect(file()).toEqual({
    theme: 'dark',
    mcpServers: { own: { url: 'x' }, notes: { ...transport, timeout: 90_000 } },
  })
  // The first change altered the entries and the noted hashes, which both count for the revision,
  // so the old one is refused.
  await expect(changeNativeSetup(host, definition, all, signal)).rejects.toThrow(/has changed/)

  // Both entries are emptied from outside. Only `notes` counts as modified, because `own` has no
  // noted hash to compare with.
  writeFileSync(join(path, '.claude.json'), JSON.stringify({ mcpServers: { own: {}, notes: {} } }))
  const { revision, modifiedNames } = await readNativeSetup(host, definition)
  expect(modifiedNames).toEqual(['notes'])
  // For the same reason `own` stays, although its removal is requested. `notes` goes even though
  // it was modified.
  const back = { revision: revision!, installIds: [], removeNames: ['notes', 'own'] }
  await changeNativeSetup(host, definition, back, signal)
  expect(file()).toEqual({ mcpServers: { own: {} } })
})

it.each([
  { type: 'stdio', command: 'npx', args: ['-y', '@modelcontextprotocol/server-filesystem', '/srv/a'] },
  { type: 'stdio', command: 'uvx', args: ['context7-mcp@2.1.0', '--port', '3000', 'C:\\notes'] },
  { type: 'http', url: 'https://mcp.example.com/v1/mcp' },
])("offers a server to Codex if its command line can't show a secret: %j", async (transport) => {
  expect(await isOfferedToCodex(transport)).toBe(true)
})

// The position matters: `hunter` is a harmless word, but not after `-p`. `k3y` could be a package
// name, but here `--with` takes the package's place, and the command `notes` doesn't run packages
// at all.
it.each([
  { type: 'stdio', command: 'npx', args: ['notes', '--api-key', 'x'] },
  { type: 'stdio', command: 'npx', args: ['notes', 'sk-live-51Hqp9K2eZvKYlo2C'] },
  { type: 'stdio', command: 'npx', args: ['notes', 'hunter2'] },
  { type: 'stdio', command: 'npx', args: ['notes', '-p', 'hunter'] },
  { type: 'stdio', command: 'npx', args: ['mssql', 'Server=db;Password=x'] },
  { type: 'stdio', command: 'notes', args: ['k3y'] },
  { type: 'stdio', command: 'npx', args: ['--with', 'k3y', 'notes'] },
  { type: 'stdio', command: 'npx', args: ['-y', 'git+https://k3y@git.example.com/notes'] },
  { type: 'stdio', command: 'npx', args: ['notes'], env: { TOKEN: 'x' } },
  { type: 'http', url: 'https://mcp.example.com/mcp?k=x' },
  { type: 'http', url: 'https://mcp.example.com/s/NzY4ZDQ5YjEtZTI1Mi00/mcp' },
  { type: 'http', url: 'https://mcp.example.com/s/k3y/mcp' },
  { type: 'http', url: 'https://mcp.example.com/mcp', headers: { 'x-mine': 'x' } },
])('does not offer a server to Codex if its command line could show a secret: %j', async (transport) => {
  expect(await isOfferedToCodex(transport)).toBe(false)
})

async function isOfferedToCodex(transport: object) {
  const mcpServers = [{ id: 'n', name: 'notes', transport: { args: [], env: {}, headers: {}, ...transport } }]
  const settings = { read: () => ({ mcpServers }) }
  const host = { store: openStore(':memory:'), settings } as unknown as HostContext
  const definition = { ...AGENTS.find(({ kind }) => kind === 'codex')!, home: { path } }
  const { candidates } = await readNativeSetup(host, definition)
  // An unsupported agent or an unreadable file would give an empty list, which fails here before
  // the first candidate is used.
  expect(candidates).toHaveLength(1)
  return candidates[0]!.eligible
}
