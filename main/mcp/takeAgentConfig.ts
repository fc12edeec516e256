import type { AgentMcpLaunchConfig } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { readAgentConfig } from './readLaunchConfig.ts'

/**
 * A global key for the launch configurations. An agent may load this module again, even from another copy of
 * the file, when the environment variables with the configurations are already removed.
 */
const TAKEN = Symbol.for('quorvane.mcp-launch-config')
const taken = ((globalThis as Record<symbol, unknown>)[TAKEN] ??= {}) as Record<string, string | undefined>

/**
 * Reads the configuration and removes its environment variable. Otherwise, every command of the agent would
 * inherit the tokens of all MCP servers.
 */
export function takeAgentConfig(variable: string): AgentMcpLaunchConfig | undefined {
  const value = process.env[variable] ?? taken[variable]
  taken[variable] = value
  delete process.env[variable]
  return readAgentConfig(value)
}
