import { type AgentLoginRequest, runAgentLoginCommand } from '../../../agents/runs/runAgentLoginCommand.ts'

/** Answers whether the sign-in worked. Its terminal shows why not. */
export function runLogin(request: Omit<AgentLoginRequest, 'onCommandComplete'>): Promise<boolean> {
  return new Promise((resolve) => {
    if (!runAgentLoginCommand({ ...request, onCommandComplete: (exitCode) => resolve(exitCode === 0) }))
      resolve(false)
  })
}
