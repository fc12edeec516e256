/*
 * Runs the same measurement twice: once with a client that starts the test server directly, and
 * once with a client that starts the filter program. The filter gets the server's launch command
 * and the disabled tool through an environment variable. The difference between the two median
 * call times is compared with the limit, while the start times are only printed.
 */
import { createRequire } from 'node:module'
import { Client } from '@modelcontextprotocol/client'
import { getDefaultEnvironment, StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import { testBuild } from '../e2e/harness/testBuild.ts'
import type { McpToolFilterConfig } from '../renderer/contracts/wire/mcpLaunch.ts'

/*
 * Measures calls to an MCP server of which the user has disabled some tools. Such calls go through a program
 * that filters the tools.
 */

const LIMIT_MS = 5
const CALLS = 300

const everything = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
)
const command = process.execPath
const transport = { type: 'stdio' as const, command, args: [everything, 'stdio'], env: {} }
const config: McpToolFilterConfig = {
  version: 3,
  server: { name: 'everything', timeoutMs: 60_000, transport },
  disabledTools: ['get-env'],
  isolateConnectionFailures: true,
}
/**
 * Both runs get this environment, so they differ only in the program that is started.
 */
const env = {
  ...getDefaultEnvironment(),
  QUORVANE_MCP_FILTER_CONFIG_V3: Buffer.from(JSON.stringify(config)).toString('base64url'),
}
const filter = `${(await testBuild()).hostDir}/mcpToolFilterWorker.js`

async function measure(args: string[]): Promise<{ startMs: number; callMs: number }> {
  const client = new Client({ name: 'bench', version: '1.0.0' })
  const before = performance.now()
  await client.connect(new StdioClientTransport({ command, args, env, stderr: 'ignore' }))
  await client.listTools()
  // Includes starting the process, connecting, and the first list of tools.
  const startMs = performance.now() - before
  const calls: number[] = []
  for (let call = 0; call < CALLS; call += 1) {
    const start = performance.now()
    await client.callTool({ name: 'echo', arguments: { message: 'x'.repeat(1000) } })
    calls.push(performance.now() - start)
  }
  await client.close()
  // Index 150 of the 300 sorted times is the upper of the two middle values. `CALLS` must stay
  // even, because half of an odd number isn't an index.
  return { startMs, callMs: calls.sort((a, b) => a - b)[CALLS / 2]! }
}

const direct = await measure(transport.args)
const filtered = await measure([filter])
/**
 * Medians of 0.4 ms and 1.1 ms give 0.7 ms. Noise can make the result negative, which passes the
 * check.
 */
const added = filtered.callMs - direct.callMs
console.log(
  `A call takes ${direct.callMs.toFixed(2)} ms, and ${added.toFixed(2)} ms more through the filter.`,
)
console.log(
  `The tools are there after ${direct.startMs.toFixed(0)} ms, and ${filtered.startMs.toFixed(0)} ms.`,
)
if (added > LIMIT_MS) {
  console.error(`The filter must add less than ${LIMIT_MS} ms.`)
  process.exitCode = 1
}
