import type { AgentMcpLaunchConfig } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { readAgentConfig } from './readLaunchConfig.ts'

/**
 * The key of the configuration, which is stored globally: an agent may reload its modules, even from another
 * copy of this file.
 */
const TAKEN = Symbol.for('quorvane.mcp-launch-config')
const taken = ((globalThis as Record<symbol, unknown>)[TAKEN] ??= {}) as Record<string, string | undefined>

/**
 * Reads the configuration and removes its variable. Otherwise, every command of the agent would inherit the
 * tokens of all servers.
 */
export function takeAgentConfig(variable: string): AgentMcpLaunchConfig | undefined {
  const value = process.env[variable] ?? taken[variable]
  taken[variable] = value
  delete process.env[variable]
  return readAgentConfig(value)
}
