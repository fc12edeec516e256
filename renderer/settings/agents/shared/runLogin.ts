import { type AgentLoginRequest, runAgentLoginCommand } from '../../../agents/runs/runAgentLoginCommand.ts'

/** Runs an agent's sign-in command, and resolves to whether it succeeded. If not, the terminal shows why. */
export function runLogin(request: Omit<AgentLoginRequest, 'onCommandComplete'>): Promise<boolean> {
  return new Promise((resolve) => {
    if (!runAgentLoginCommand({ ...request, onCommandComplete: (exitCode) => resolve(exitCode === 0) }))
      resolve(false)
  })
}
