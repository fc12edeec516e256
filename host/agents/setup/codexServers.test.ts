import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../../git/testRepository.ts'
import type { OfferedMcpServers } from '../../mcp/offerServers.ts'
import { startAgentSession } from '../agentSession.ts'
import { ownPlace } from '../../trust/trustedPlace.ts'

/**
 * A fake agent. As its session's id, it returns the MCP servers and settings that it got, so that the test
 * can read them.
 */
const TELLS = `
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    const told = [params.mcpServers?.map(({ name }) => name), JSON.parse(process.env.CODEX_CONFIG)]
    const result = method === 'initialize' ? { protocolVersion: 1 } : { sessionId: JSON.stringify(told) }
    console.log(JSON.stringify({ jsonrpc: '2.0', id, result }))
  })`

it("the user's MCP servers replace those with the same names in Codex's own configuration", async () => {
  const { path } = testFolder()
  const [home, cwd] = [join(path, 'home'), join(path, 'project')]
  mkdirSync(home)
  mkdirSync(join(cwd, '.codex'), { recursive: true })
  writeFileSync(
    join(home, 'config.toml'),
    '[mcp_servers.notes]\ncommand = "old"\n[mcp_servers.browser]\ncommand = "own"',
  )
  writeFileSync(join(cwd, '.codex', 'config.toml'), '[mcp_servers.Wiki]\nurl = "http://localhost:1/old"')
  const names = ['notes', 'Wiki', 'a.b', 'a_b', 'new']
  const entries = names.map((name) => ({ name, command: 'x', args: [], env: [] }))
  const session = await startAgentSession({
    definition: {
      kind: 'codex',
      label: 'Codex',
      command: process.execPath,
      args: ['-e', TELLS],
      env: { CODEX_HOME: home, CODEX_CONFIG: '{"model_context_window":9}' },
      prefersOwnServers: true,
    },
    cwd: ownPlace(cwd),
    mcpServers: ['crossagents', 'browser'].map((name) => ({ name, command: 'x', args: [], env: [] })),
    userMcpServers: { names, entriesFor: () => Promise.resolve(entries) } as unknown as OfferedMcpServers,
    appVersion: '0',
    listener: { onUpdate() {}, onOptionsChanged() {} } as never,
  })
  expect(JSON.parse(session.id)).toEqual([
    ['Notes', 'wiki', 'a.b', 'A_b', 'new', 'crossagents', 'Browser'],
    {
      model_context_window: 9,
      mcp_servers: {
        notes: { command: 'none', enabled: false },
        Wiki: { url: 'http://localhost', enabled: false },
      },
    },
  ])
  await session.close()
})
