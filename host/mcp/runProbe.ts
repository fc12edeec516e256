/*
 * Tests one MCP server through a worker process: the request goes in as JSON on standard input,
 * and the answer comes back as JSON on standard output. The worker gets its own process group, so
 * that a timeout can end it together with the programs it started. If the answer doesn't fit the
 * schema, the caller gets an `unavailable` result.
 */
import { homedir } from 'node:os'
import type { McpProbeResult } from '../../renderer/contracts/records/extensions/mcpProbe.ts'
import { McpProbeResultSchema } from '../../renderer/contracts/records/extensions/mcpProbe.ts'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { McpProbeRequest } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'

import { ownProgram } from '../ownProgram.ts'
import { endGroup, endWithHost, OWN_GROUP } from '../processGroup.ts'
import { spawnProgram } from '../spawnProgram.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import { placeOrHome } from '../trust/trustedPlace.ts'

/** Added to the server's own time limit, for starting and cleaning up. */
const SPARE_MS = 10_000

/** Tests a server in a separate process, as an agent would start it. */
export async function runProbe(server: McpServerConfig, location?: ProjectLocation): Promise<McpProbeResult> {
  const environment: McpProbeRequest['environment'] = {
    runtime: location?.kind === 'wsl' ? 'wsl' : 'host',
    projectScoped: location !== undefined,
  }
  const { command, args } = ownProgram('mcpProbeWorker', '../main/mcpProbeWorker.ts')
  const child = spawnProgram(command, args, {
    cwd: location ? await placeOrHome(locationHostPath(location)) : homedir(),
    env: userEnvironment(),
    stdio: ['pipe', 'pipe', 'ignore'],
    ...OWN_GROUP,
  })
  endWithHost(child)
  // With a server limit of 30,000 ms, the group is ended after 40,000 ms. That closes the output,
  // so the wait below ends too.
  const timer = setTimeout(() => endGroup(child), server.timeoutMs + SPARE_MS)
  const output: Buffer[] = []
  child.stdout.on('data', (bytes: Buffer) => output.push(bytes))
  // Ignore write errors: the process may exit before it has read everything, and its answer contains the
  // reason.
  child.stdin.on('error', () => undefined)
  // `close` comes after the output has ended, while `exit` could come before the last bytes.
  // `error` covers a program that can't be started.
  const ended = new Promise((resolve) => child.once('close', resolve).once('error', resolve))
  child.stdin.end(JSON.stringify({ server, environment } satisfies McpProbeRequest))
  await ended
  clearTimeout(timer)
  // The worker may be gone while a server that it started still runs.
  endGroup(child)
  const answer = McpProbeResultSchema.safeParse(parseJson(Buffer.concat(output).toString('utf8')))
  if (answer.success) return answer.data
  const error = { code: 'probe-unavailable', message: 'The MCP server probe is unavailable.' } as const
  return { status: 'unavailable', toolCount: 0, latencyMs: 0, environment, error }
}
