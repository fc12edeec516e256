import type { ContentBlock } from '@modelcontextprotocol/server'
import type * as z from 'zod'
import { wellFormed } from '../agents/wellFormed.ts'
import type { AgentBrowser } from '../browser/agents/agentBrowser.ts'
import type { Delegation } from '../crossagents/delegation.ts'
import type { AgentDevices } from '../devices/agentDevices.ts'

/** What the servers of ours do for one thread's agent. It has only those that its thread switches on. */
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
  /** It changes nothing, so that agents need not ask for it. */
  isReading: boolean
  /** What it throws is meant for the agent. */
  call(input: never): Promise<ContentBlock[]>
}

export const textBlock = (text: string): ContentBlock => ({ type: 'text', text: wellFormed(text) })
