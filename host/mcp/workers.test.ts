/*
 * Starts the programs as an agent would and talks to them through the protocol's client. `connect`
 * turns a server's config into a launch entry with `toEntry`, starts its command and waits for the
 * handshake; tests then list and call tools through the result. Servers over HTTP run as separate
 * processes, started by `startEverythingOverHttp`. Both helpers put their cleanup into the shared
 * `endings`, which is emptied after each test. The last test spawns the entry itself, because it
 * has to kill the worker directly.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { createServer } from 'node:net'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { Client } from '@modelcontextprotocol/client'
import { getDefaultEnvironment, StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import { afterEach, expect, it } from 'vitest'
import { McpServerConfigSchema } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { toEntry } from './offerServers.ts'

/*
 * Tests the programs that we run between an agent and an MCP server, with the protocol's own reference
 * server.
 */

const EVERYTHING = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
)

const endings: (() => unknown)[] = []
afterEach(async () => {
  // `splice(0)` empties the list, so no step runs again after the next test. In reverse order, a
  // client closes before the HTTP server behind it is killed.
  for (const end of endings.splice(0).reverse()) await end()
})

/** Connects to an MCP server like an agent that supports only servers started as programs. */
async function connect(server: object) {
  const config = McpServerConfigSchema.parse({ id: 'a', name: 'reference', timeoutMs: 60_000, ...server })
  const entry = toEntry(config, {})
  if (!('command' in entry)) throw new Error('This agent can start nothing else.')
  // The entry lists its variables as pairs, but the transport takes an object. They are spread
  // after the default environment below, so they win if a name occurs in both.
  const env = Object.fromEntries(entry.env.map(({ name, value }) => [name, value]))
  const transport = new StdioClientTransport({
    command: entry.command,
    args: entry.args,
    env: { ...getDefaultEnvironment(), ...env },
  })
  const client = new Client({ name: 'test', version: '1.0.0' })
  // Registered before connecting, so that a handshake that fails or times out is cleaned up too.
  endings.push(() => client.close())
  await client.connect(transport, { timeout: 60_000 })
  const names = async () => (await client.listTools()).tools.map(({ name }) => name)
  const call = async (name: string, input = {}) => {
    const { content } = await client.callTool({ name, arguments: input })
    // Parts other than text appear as their type, so a text “hello” and an image become
    // “hello\nimage”.
    return content.map((part) => (part.type === 'text' ? part.text : part.type)).join('\n')
  }
  return { client, transport, names, call }
}

async function freePort(): Promise<number> {
  const server = createServer()
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  // The close has to finish before the port is returned, or the caller's server could find it
  // still in use.
  await new Promise((resolve) => server.close(resolve))
  return port
}

async function startEverythingOverHttp(kind: 'streamableHttp' | 'sse', port?: number) {
  // A given port lets a test bring a server back at the address that its client already uses.
  port ??= await freePort()
  const server = spawn(process.execPath, [EVERYTHING, kind], {
    env: { ...process.env, PORT: String(port) },
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  endings.push(() => server.kill('SIGKILL'))
  // The first output shows that the program runs, not that it accepts connections, so the poll
  // below follows.
  await once(server.stderr, 'data')
  const path = kind === 'sse' ? 'sse' : 'mcp'
  const url = `http://127.0.0.1:${port}/${path}`
  // Any HTTP answer will do, even an error status, since `fetch` rejects only if it gets no
  // answer.
  await expect
    .poll(() =>
      fetch(`http://127.0.0.1:${port}/`).then(
        () => true,
        () => false,
      ),
    )
    .toBe(true)
  // `kill` returns true once the signal is sent, and the result is then the promise of the exit.
  // Awaiting it ensures that the old process has let go of the port before another one starts
  // there.
  const end = () => server.kill('SIGKILL') && once(server, 'exit')
  return { url, port, end }
}

const stdio = (more: object = {}) => ({
  type: 'stdio',
  command: process.execPath,
  args: [EVERYTHING, 'stdio'],
  ...more,
})

it('hides disabled tools, and refuses to call them', async () => {
  const { names, call } = await connect({ transport: stdio(), disabledTools: ['get-env'] })
  expect(await names()).toContain('echo')
  expect(await names()).not.toContain('get-env')
  // The refusal arrives as the text of a tool result, so `call` resolves instead of rejecting.
  expect(await call('get-env')).toBe('Tool disabled by Quorvane: get-env')
  expect(await call('echo', { message: 'hello' })).toContain('hello')
})

it("keeps our own variables out of an MCP server's environment", async () => {
  const { call } = await connect({ transport: stdio({ cwd: tmpdir(), env: { NOTES: 'mine' } }) })
  // The tool reports the environment of the server's own process, so this shows what was really
  // passed on to it.
  const env = JSON.parse(await call('get-env')) as Record<string, string>
  expect(env).toMatchObject({ NOTES: 'mine' })
  expect(Object.keys(env).filter((name) => name.startsWith('QUORVANE_MCP'))).toEqual([])
})

it.each(['streamableHttp', 'sse'] as const)('reaches a server over HTTP (%s)', async (kind) => {
  const { url } = await startEverythingOverHttp(kind)
  const type = kind === 'sse' ? 'sse' : 'http'
  const { names, call } = await connect({ transport: { type, url } })
  expect(await names()).toContain('echo')
  expect(await call('echo', { message: 'hello' })).toContain('hello')
})

it('continues with a restarted server that has forgotten the session', async () => {
  const { url, port, end } = await startEverythingOverHttp('streamableHttp')
  const { call } = await connect({ transport: { type: 'http', url }, disabledTools: ['get-env'] })
  expect(await call('echo', { message: 'before' })).toContain('before')
  await end()
  await startEverythingOverHttp('streamableHttp', port)
  // Both calls start before either has an answer, so both can meet the lost session at once, and
  // each must still get its own reply.
  const answers = await Promise.all(['one', 'two'].map((message) => call('echo', { message })))
  expect(answers).toEqual([expect.stringContaining('one'), expect.stringContaining('two')])
})

it('lets the agent start without a server that cannot be reached, and explains the problem', async () => {
  // `freePort` has closed its own server again, so nothing is expected to listen at this address.
  const { names, call } = await connect({
    transport: { type: 'sse', url: `http://127.0.0.1:${await freePort()}/sse` },
  })
  expect(await names()).toEqual(['quorvane_mcp_unavailable'])
  // `echo` isn't in the list above, but calling it still returns the explanation instead of an
  // error about an unknown tool.
  expect(await call('echo')).toContain('MCP server "reference" could not connect')
})

it('the server and all its child processes end when the worker is killed', async () => {
  // Like npx, leave a child behind that gets no signals sent to its parent, and doesn't exit when its input
  // closes. Here, `sleep` is that child.
  const script = `sleep 600 & echo $! >&2; exec "${process.execPath}" "${EVERYTHING}" stdio`
  const transport = stdio({ command: 'sh', args: ['-c', script] })
  const entry = toEntry(
    McpServerConfigSchema.parse({ id: 'a', name: 'reference', disabledTools: ['x'], transport }),
    {},
  )
  if (!('command' in entry)) throw new Error('A program was expected.')
  const env = { ...process.env, ...Object.fromEntries(entry.env.map(({ name, value }) => [name, value])) }
  const worker = spawn(entry.command, entry.args, { env, stdio: ['pipe', 'pipe', 'pipe'] })
  let said = ''
  worker.stderr.on('data', (bytes: Buffer) => (said += String(bytes)))
  // Kill the worker only after the server has spoken, so that the whole chain of processes exists
  // by then.
  await expect.poll(() => said).toContain('Starting')
  // The script prints the id of `sleep` before `exec` turns the shell into the server, so it is
  // the first line: “4711\nStarting…” gives 4711.
  const sleeper = Number(said.split('\n')[0])
  const isAlive = () => {
    try {
      // Signal 0 does nothing to the process. It only checks that it exists, and `kill` throws if
      // it doesn't.
      return process.kill(sleeper, 0)
    } catch {
      return false
    }
  }
  expect(isAlive()).toBe(true)
  // A process can't catch SIGKILL, so the worker has no chance to end its children itself.
  worker.kill('SIGKILL')
  await expect.poll(isAlive).toBe(false)
})
