import { ownProgram } from '../ownProgram.ts'
import type { AgentDefinition } from './agentTable.ts'

export const PRACTICE_AGENT_KIND = 'acp-generic:practice'

/** The agent that comes with the host: it runs offline and needs no account. */
export function practiceAgent(): AgentDefinition {
  const program = ownProgram('practiceAgent', './agents/practice/main.ts')
  return { kind: PRACTICE_AGENT_KIND, label: 'Practice agent', isDeafWhileAsking: true, ...program }
}
