import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { type AgentMcpLaunchConfig, PI_MCP_VARIABLE } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { ownProgram } from '../ownProgram.ts'

const MODULE_VARIABLE = 'QUORVANE_PI_MODULE'

/** Pi knows no MCP servers. It loads a module of ours that does, and hears of it through the program that starts it. */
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

/** Its adapter passes on no arguments, but starts whatever program it is told to. */
function starter(dataDir: string): Record<string, string> {
  const module = ownProgram('piMcpExtension', '../main/piMcpExtension.ts').args.at(-1)!
  const folder = join(dataDir, 'agents')
  const isWindows = process.platform === 'win32'
  const path = join(folder, isWindows ? 'pi-with-mcp.cmd' : 'pi-with-mcp')
  mkdirSync(folder, { recursive: true })
  // The path travels beside it: such a file is read in an old encoding, which has no place for many users' names.
  const script = isWindows
    ? `@pi --extension "%${MODULE_VARIABLE}%" %*\r\n`
    : `#!/bin/sh\nexec pi --extension "$${MODULE_VARIABLE}" "$@"\n`
  writeFileSync(path, script)
  chmodSync(path, 0o755)
  return { PI_ACP_PI_COMMAND: path, [MODULE_VARIABLE]: module }
}
