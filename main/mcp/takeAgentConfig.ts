import type { AgentMcpLaunchConfig } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { readAgentConfig } from './readLaunchConfig.ts'

/** An agent loads its modules anew when it is told to, perhaps from another copy of this file. */
const TAKEN = Symbol.for('quorvane.mcp-launch-config')
const taken = ((globalThis as Record<symbol, unknown>)[TAKEN] ??= {}) as Record<string, string | undefined>

/** Removes the variable: every command that the agent runs would inherit the tokens of all servers. */
export function takeAgentConfig(variable: string): AgentMcpLaunchConfig | undefined {
  const value = process.env[variable] ?? taken[variable]
  taken[variable] = value
  delete process.env[variable]
  return readAgentConfig(value)
}
