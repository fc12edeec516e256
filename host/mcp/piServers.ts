import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { type AgentMcpLaunchConfig, PI_MCP_VARIABLE } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { ownProgram } from '../ownProgram.ts'

const MODULE_VARIABLE = 'QUORVANE_PI_MODULE'

/**
 * Returns the environment variables that make the agent Pi start with our module. Pi itself doesn't support
 * MCP servers, but the module does.
 */
export function piServersEnvironment(
  dataDir: string,
  servers: readonly McpServerConfig[],
): Record<string, string> {
  if (servers.length === 0) return {}
  const config: AgentMcpLaunchConfig = { version: 1, servers: [...servers] }
  return {
    [PI_MCP_VARIABLE]: Buffer.from(JSON.stringify(config)).toString('base64url'),
    ...starter(dataDir),
  }
}

/**
 * Creates a script that starts Pi with our module. The program that connects Pi to the host can't pass on
 * arguments, but can start such a script instead of Pi.
 */
function starter(dataDir: string): Record<string, string> {
  const module = ownProgram('piMcpExtension', '../main/piMcpExtension.ts').args.at(-1)!
  const folder = join(dataDir, 'agents')
  const isWindows = process.platform === 'win32'
  const path = join(folder, isWindows ? 'pi-with-mcp.cmd' : 'pi-with-mcp')
  mkdirSync(folder, { recursive: true })
  // Pass the module's path in a variable instead of the script: Windows reads scripts in an old encoding,
  // which can't represent many user names.
  const script = isWindows
    ? `@pi --extension "%${MODULE_VARIABLE}%" %*\r\n`
    : `#!/bin/sh\nexec pi --extension "$${MODULE_VARIABLE}" "$@"\n`
  writeFileSync(path, script)
  chmodSync(path, 0o755)
  return { PI_ACP_PI_COMMAND: path, [MODULE_VARIABLE]: module }
}
