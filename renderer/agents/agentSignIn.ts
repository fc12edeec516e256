import type { AgentStatus, AuthMethod } from '../contracts/records/agents/agentStatus.ts'

/* Helpers for the sign-in methods in an agent's status. */

/** Returns the sign-in method that the agent handles itself, without any input in a terminal. */
export function agentAcpSignInMethod({ authMethods }: AgentStatus): AuthMethod | undefined {
  return authMethods?.find(({ type }) => type === undefined || type === 'agent')
}

export function agentLoginEnv({ authMethods }: AgentStatus): Record<string, string> | undefined {
  return authMethods?.find((method) => method.type === 'terminal')?.env
}

export function agentPrefersTerminalLogin({ preferTerminalLogin }: AgentStatus): boolean {
  return preferTerminalLogin === true
}

/**
 * Returns the fields that identify an installation of an agent in a request: on the host itself, or in one of
 * its WSL distributions.
 */
export function agentStatusEnvFields({ envKind, envDistro }: AgentStatus) {
  return { ...(envKind && { envKind }), ...(envDistro && { wslDistro: envDistro }) }
}
