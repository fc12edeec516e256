/*
 * Runs `discoverServers` on real settings files in a temporary folder, which serves as a project,
 * as the user's home or as the target of environment variables. Each test writes its files first,
 * because discovery reads them from disk during the call. The folder is emptied between tests, so
 * no test sees another's files.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { discoverServers } from './discoverServers.ts'

/**
 * Created once, so its path stays the same for all tests, although the folder itself is deleted
 * after each.
 */
const folder = mkdtempSync(join(tmpdir(), 'quorvane-agents-'))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Creates missing parents, including `folder` itself after an earlier test's cleanup.
 */
function write(path: string, text: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}

it('finds the MCP servers in the configurations of several agents', async () => {
  write(
    '.mcp.json',
    JSON.stringify({
      mcpServers: {
        notes: { command: 'npx', args: ['-y', 'notes'], env: { KEY: '1' } },
        guarded: {
          type: 'http',
          url: 'https://a.example/mcp',
          headers: { Authorization: 'Bearer ${TOKEN}' },
        },
        'My notes': { command: 'npx' },
        '!': { command: 'npx' },
        broken: { args: ['x'] },
      },
    }),
  )
  // Codex gives its timeout in seconds, so 2.5 becomes 2500 ms.
  write(
    '.codex/config.toml',
    `model = "x"
[mcp_servers.docs]
url = "https://docs.example/mcp"
http_headers = { "X-Key" = "1" }
tool_timeout_sec = 2.5
[mcp_servers.signed]
url = "https://signed.example/mcp"
bearer_token_env_var = "TOKEN"`,
  )
  // Only the `.jsonc` variant exists, so the read of `opencode.json` fails first. The `//` inside
  // `"a // b.js"` must survive. The comma after `far` is followed by a comment, so only the second
  // pass of comment removal can drop it.
  write(
    'opencode.jsonc',
    `{ // Ours
      "mcp": {
        "local": { "type": "local", "command": ["node", "a // b.js"], "environment": { "A": "1" }, "enabled": false },
        /* Away */ "far": { "type": "remote", "url": "https://far.example/mcp", },
        // "off": {}
      },
    }`,
  )
  // With a `url` but neither `type` nor `httpUrl`, this becomes SSE.
  write(
    '.gemini/settings.json',
    '{ "mcpServers": { "old": { "url": "https://old.example/sse", "excludeTools": ["rm"] } } }',
  )
  write(
    '.cursor/mcp.json',
    '{ "mcpServers": { "live": { "url": "https://live.example/sse" }, "new": { "type": "streamable-http", "url": "https://new.example" } } }',
  )
  // Parsing this fails, which must cost only this source and not the whole discovery.
  write('.factory/mcp.json', '{ damaged')

  const { groups } = await discoverServers(folder)
  const found = groups.flatMap(({ providerId, servers }) =>
    servers.map(({ name, enabled, timeoutMs, transport, unsupportedReason }) => [
      `${providerId} ${name}`,
      transport.type === 'stdio' ? [transport.command, ...transport.args, transport.env] : transport,
      { enabled, timeoutMs, unsupportedReason },
    ]),
  )
  const usual = { enabled: true, timeoutMs: 30_000, unsupportedReason: undefined }
  // The order is that of `SOURCES`, not of the writes above, so Gemini comes before OpenCode. The
  // full comparison also proves that `!`, `broken` and `off` are left out.
  expect(found).toEqual([
    ['claude notes', ['npx', '-y', 'notes', { KEY: '1' }], usual],
    [
      'claude guarded',
      { type: 'http', url: 'https://a.example/mcp', headers: { Authorization: 'Bearer ${TOKEN}' } },
      { ...usual, unsupportedReason: 'sensitive-values' },
    ],
    ['claude My-notes', ['npx', {}], usual],
    [
      'codex docs',
      { type: 'http', url: 'https://docs.example/mcp', headers: { 'X-Key': '1' } },
      { ...usual, timeoutMs: 2500 },
    ],
    [
      'codex signed',
      { type: 'http', url: 'https://signed.example/mcp', headers: {} },
      { ...usual, unsupportedReason: 'authentication' },
    ],
    ['cursor live', { type: 'sse', url: 'https://live.example/sse', headers: {} }, usual],
    ['cursor new', { type: 'http', url: 'https://new.example', headers: {} }, usual],
    [
      'gemini old',
      { type: 'sse', url: 'https://old.example/sse', headers: {} },
      { ...usual, unsupportedReason: 'tool-restrictions' },
    ],
    ['opencode local', ['node', 'a // b.js', { A: '1' }], { ...usual, enabled: false }],
    ['opencode far', { type: 'http', url: 'https://far.example/mcp', headers: {} }, usual],
  ])
})

it("finds servers that Claude stores for a project in the user's own configuration", async () => {
  const server = { type: 'stdio', command: 'npx', args: ['tides'], env: {} }
  // Projects are looked up by their absolute path, so only the entry under `folder` may be
  // returned.
  const settings = { mcpServers: {}, projects: { [folder]: { mcpServers: { tides: server } }, '/else': {} } }
  write('home/.claude.json', JSON.stringify(settings))
  vi.stubEnv('HOME', join(folder, 'home'))
  // If set on the developer's machine, this variable would take precedence over the stubbed home.
  vi.stubEnv('CLAUDE_CONFIG_DIR', undefined)
  const { groups } = await discoverServers(folder)
  expect(groups).toMatchObject([
    { sourcePath: join(folder, 'home/.claude.json'), servers: [{ name: 'tides' }] },
  ])
  vi.unstubAllEnvs()
})

it('finds configurations that the user has moved with environment variables', async () => {
  vi.stubEnv('HOME', join(folder, 'home'))
  for (const name of ['CLAUDE_CONFIG_DIR', 'CODEX_HOME', 'XDG_CONFIG_HOME'])
    vi.stubEnv(name, join(folder, name))
  const server = { command: 'npx' }
  // The variable replaces only the movable part of the path: `.codex/config.toml` becomes
  // `config.toml` below `CODEX_HOME`, while `opencode/` remains below `XDG_CONFIG_HOME`.
  write('CLAUDE_CONFIG_DIR/.claude.json', JSON.stringify({ mcpServers: { one: server } }))
  write('CODEX_HOME/config.toml', '[mcp_servers.two]\ncommand = "npx"')
  write(
    'XDG_CONFIG_HOME/opencode/opencode.json',
    JSON.stringify({ mcp: { three: { type: 'local', command: ['npx'] } } }),
  )
  const { groups } = await discoverServers()
  expect(groups.flatMap(({ servers }) => servers.map(({ name }) => name))).toEqual(['one', 'two', 'three'])
  vi.unstubAllEnvs()
})

it.each([
  ['text', '"' + '\\"'.repeat(500_000)],
  ['comment', '/* '.repeat(300_000)],
])('quickly skips a configuration with an unclosed %s', async (_name, hostile) => {
  write('.mcp.json', hostile)
  const start = performance.now()
  expect(await discoverServers(folder)).toEqual({ groups: [] })
  expect(performance.now() - start).toBeLessThan(5000)
})
