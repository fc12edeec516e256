import type { spawn } from 'node:child_process'
import crossSpawn from 'cross-spawn'
import { MCP_STDIO_VARIABLE } from '../renderer/contracts/wire/mcpLaunch.ts'
import { readStdioConfig } from './mcp/readLaunchConfig.ts'
import { runWorker } from './mcp/runWorker.ts'

/*
 * Starts an MCP server in a certain working folder, for agents that can't choose one. The server uses this
 * process's input and output directly.
 */

const KILL_AFTER_MS = 1000

await runWorker(() => {
  const { transport } = readStdioConfig(process.env).server
  if (transport.type !== 'stdio') return
  const { command, args, cwd } = transport
  const { [MCP_STDIO_VARIABLE]: _own, ...env } = { ...process.env, ...transport.env }
  // The server shares this worker's process group, so that it ends with the agent.
  const server = (crossSpawn as unknown as typeof spawn)(command, args, {
    cwd,
    env,
    stdio: 'inherit',
    windowsHide: true,
  })
  server.once('error', () => {
    process.stderr.write('Quorvane could not start the MCP server.\n')
    process.exitCode = 1
  })
  server.once('exit', (code) => (process.exitCode = code ?? 1))
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => {
      server.kill(signal)
      const timer = setTimeout(() => server.kill('SIGKILL'), KILL_AFTER_MS).unref()
      server.once('exit', () => clearTimeout(timer))
    })
})
