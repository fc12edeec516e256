import { notBuilt } from '../../contracts/notBuilt.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { toast } from '../../frame/toast/toast.ts'

export type AgentLoginRequest = {
  label: string
  command: string
  env?: Record<string, string>
  project?: Project
  status?: AgentStatus
  onCommandComplete?: (exitCode: number) => void
}

/** True when the run was started. */
export function runAgentLoginCommand(_request: AgentLoginRequest): boolean {
  notBuilt('the sign-in terminal').catch(({ message }: Error) => toast.warning(message))
  return false
}
