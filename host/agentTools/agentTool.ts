import type { ContentBlock } from '@modelcontextprotocol/server'
import type * as z from 'zod'
import { wellFormed } from '../agents/wellFormed.ts'
import type { AgentBrowser } from '../browser/agents/agentBrowser.ts'
import type { Delegation } from '../crossagents/delegation.ts'
import type { AgentDevices } from '../devices/agentDevices.ts'

/**
 * The objects that carry out the calls to each built-in MCP server, for one thread's agent. Servers that the
 * thread doesn't use are missing.
 */
export type ToolOwners = {
  crossagents?: Delegation | undefined
  browser?: AgentBrowser | undefined
  'app-controls'?: AgentDevices | undefined
}
export type ToolServerId = keyof ToolOwners

export type AgentTool = {
  name: string
  description: string
  shape: z.ZodRawShape
  /** Whether the tool changes nothing, so that agents needn't ask for permission. */
  isReading: boolean
  /** The agent gets the message of a thrown error. */
  call(input: never): Promise<ContentBlock[]>
}

export const textBlock = (text: string): ContentBlock => ({ type: 'text', text: wellFormed(text) })
