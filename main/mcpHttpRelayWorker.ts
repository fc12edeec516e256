/*
 * Joins standard input and output to the relay, and closes the relay when either stream fails,
 * input ends or a signal arrives.
 */
import { createHttpRelay } from './mcp/createHttpRelay.ts'
import { readRelayConfig } from './mcp/readLaunchConfig.ts'
import { runWorker } from './mcp/runWorker.ts'

/* Connects agents that only support stdio servers to an MCP server over HTTP. */

const LAST_EXIT_MS = 1000

await runWorker(() => {
  const relay = createHttpRelay(readRelayConfig(process.env), (line) => process.stdout.write(line))
  const close = () =>
    void relay.close().then(() => {
      process.stdin.destroy()
      // Forces the exit if something still keeps the process alive; `unref` lets it end sooner by
      // itself.
      setTimeout(() => process.exit(0), LAST_EXIT_MS).unref()
    })
  process.stdin.setEncoding('utf8').on('data', relay.receive).on('end', close).on('error', close)
  process.stdout.on('error', close)
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, close)
})
