import type { AgentMcpLaunchConfig } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { readAgentConfig } from './readLaunchConfig.ts'

/**
 * The key under which the launch configurations are stored globally, because an agent may reload this module,
 * even from another copy of the file.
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
